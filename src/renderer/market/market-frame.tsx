/*
 * Wraps the page frame so that the skills and connectors pages show the same pair of headings.
 */
import { Plug, Zap } from 'lucide-react';
import type { ComponentProps } from 'react';
import { PageFrame } from '../ui/page/page-frame.tsx';

/** The pages that share the market's heading. */
const MARKET_KINDS = [
  { title: '技能', path: '/skills', icon: <Zap aria-hidden /> },
  { title: '连接器', path: '/connectors', icon: <Plug aria-hidden /> },
];

export function MarketFrame(props: Omit<ComponentProps<typeof PageFrame>, 'siblings'>) {
  // `siblings` comes after the spread, so it wins over anything in the props.
  return <PageFrame {...props} siblings={MARKET_KINDS} />;
}
