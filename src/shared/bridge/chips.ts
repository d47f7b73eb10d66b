import type { ChipsItem, ChipsPage, MarketColumnQuery } from '../skills/market.ts';
import { operation } from './define.ts';

/** The home page's quick actions. */
export const chips = {
  queryPage: operation<() => Promise<ChipsPage>>(),
  queryColumn: operation<(query: MarketColumnQuery) => Promise<{ chips: ChipsItem[] }>>(),
};
