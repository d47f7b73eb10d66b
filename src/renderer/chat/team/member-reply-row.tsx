import { memo } from 'react';
import { readableText } from '#shared/markdown/readable-text';
import { MemoMarkdown } from '../../markdown/memo-markdown.tsx';
import { ProcessRow, RowSummary, RowText } from '../rows/process-row.tsx';
import { MemberAvatarImg } from './member-avatar.tsx';

interface MemberReplyRowProps {
  text: string;
  memberId: string;
  name: string;
  avatar?: string;
}

export const MemberReplyRow = memo(function MemberReplyRow({ text, memberId, name, avatar }: MemberReplyRowProps) {
  return (
    <ProcessRow
      icon={<MemberAvatarImg memberId={memberId} name={name} avatar={avatar} />}
      label={name}
      name={`${name} 的回话`}
      title="点击展开完整内容"
      collapsedNote={<RowSummary>{readableText(text).replace(/\s+/g, ' ').trim()}</RowSummary>}
      canOpen
      isLive={false}
      testId="chat-member-reply"
    >
      {() => (
        <RowText>
          <MemoMarkdown text={text} isGrowing={false} />
        </RowText>
      )}
    </ProcessRow>
  );
});
