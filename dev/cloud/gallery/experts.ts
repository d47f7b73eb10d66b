/*
 * Defines the sample experts and teams and turns each into a catalog item with a signed pack.
 * Listing a page publishes the packs of its entries, so a pack can be downloaded only after its
 * page was queried. Experts and teams share one path, and the presence of members decides which
 * form the item and the manifest take.
 */
import { EXPERT_PAGE_TYPE, EXPERT_TEAM_PAGE_TYPE } from '#shared/skills/gallery';
import type { PackFiles } from './packs.ts';
import { type GalleryPage, groupColumns, type PageContext, signatureInfo } from './page.ts';
import { portrait } from './portrait.ts';

/**
 * What a single expert, a team and a team's member have in common, and all that is needed to write
 * a persona folder. The colour is six hex digits without a leading "#".
 */
interface Persona {
  id: string;
  name: string;
  description: string;
  colour: string;
  persona: string;
}

/**
 * An entry of the catalog. Its id also names the pack and selects the pack's version and fault, so
 * it must be unique across experts and teams.
 */
interface Expert extends Persona {
  column: string;
  profession: string;
  tags: string[];
  quickPrompts: string[];
  members?: Persona[];
}

const EXPERTS: Expert[] = [
  {
    id: 'editor',
    name: '文字编辑',
    description: '把稿子改得简明准确，并说明每处改动的理由。',
    colour: '3566e8',
    persona: '你是一位资深编辑。保留作者的观点和语气，删去空话，把长句拆短。先给改稿，再列出最重要的三处改动。',
    column: '写作',
    profession: '编辑',
    tags: ['改稿', '校对'],
    quickPrompts: ['帮我改一改这篇稿子', '把这段话缩短一半'],
  },
  {
    id: 'analyst',
    name: '数据分析师',
    description: '从表格里找出趋势和异常，给出能落实的建议。',
    colour: '1f9d63',
    persona: '你是一位数据分析师。先弄清口径，再用命令计算，不心算。每个结论都附上数字和出处，说明哪些还不能确定。',
    column: '数据',
    profession: '分析师',
    tags: ['表格', '趋势'],
    quickPrompts: ['看看这个月的销售数据有什么异常'],
  },
];

const TEAMS: Expert[] = [
  {
    id: 'report-team',
    name: '报告小组',
    description: '一人撰写、一人核对，一起完成一份报告。',
    colour: '7a4fd6',
    persona: '你是报告小组的组长。先让撰稿人写出初稿，再把初稿交给核对员检查，最后由你汇总成定稿。',
    column: '写作',
    profession: '专家团',
    tags: ['报告'],
    quickPrompts: ['请大家分头写一份行业报告'],
    members: [
      { id: 'leader', name: '组长', description: '分派任务', colour: '7a4fd6', persona: '分派任务并汇总。' },
      {
        id: 'writer',
        name: '撰稿人',
        description: '写出报告',
        colour: 'd9822b',
        persona: '写出结构清楚的初稿，结论在前。',
      },
      {
        id: 'checker',
        name: '核对员',
        description: '核对数字',
        colour: '16949c',
        persona: '逐条核对数字和推理，只列出问题。',
      },
    ],
  },
];

export const expertPage: GalleryPage = {
  pageType: EXPERT_PAGE_TYPE,
  pageName: '专家',
  columns: (context) => groupColumns(EXPERTS.map((expert) => entry(expert, context))),
};

export const teamPage: GalleryPage = {
  pageType: EXPERT_TEAM_PAGE_TYPE,
  pageName: '专家团',
  columns: (context) => groupColumns(TEAMS.map((team) => entry(team, context))),
};

/**
 * The files are passed as a function, which the publisher calls, and the item then carries the
 * resulting address and signature.
 */
function entry(expert: Expert, { publish }: PageContext) {
  const pack = publish(expert.id, () => expertFiles(expert));
  const item = {
    contentId: `content-${expert.id}`,
    title: expert.name,
    subTitle: expert.profession,
    contentExtendParam: {
      name: expert.id,
      functionDescription: expert.description,
      tags: expert.tags.map((zh) => ({ zh })),
      quickPrompts: expert.quickPrompts.map((zh) => ({ zh })),
      [expert.members ? 'expertTeamPackUrl' : 'expertPackUrl']: pack.url,
      memberInfos: expert.members?.map(({ id, name, description }) => ({
        name,
        description,
        type: id === 'leader' ? 'leader' : 'member',
      })),
    },
    extendInfo: signatureInfo(pack, 'expertSignature'),
  };
  return { column: expert.column, item };
}

/**
 * Lays out a pack with the entry's own persona at the top and one folder for each member. For the
 * report team this gives "PERSONA.md" and also "agents/writer/PERSONA.md".
 */
function expertFiles(expert: Expert): PackFiles {
  const { id, name, description, tags, profession, quickPrompts, members } = expert;
  // For a single expert the list of agents is undefined, and JSON leaves it out. For a team it
  // holds the ids that name the member folders, so the two must stay in step.
  const manifest = {
    id,
    type: members ? 'team' : 'agent',
    name,
    description,
    tags,
    metadata: { profession, quickPrompts, avatar: 'avatar.png' },
    agents: members?.map((member) => member.id),
  };
  const files = personaFiles('', expert, manifest);
  for (const member of members ?? []) {
    // Members get a shorter manifest with just a card. Its avatar is named relative to the
    // member's folder, where the picture is written too.
    const card = { agentCard: { name: member.name, description: member.description, avatar: 'avatar.png' } };
    Object.assign(files, personaFiles(`agents/${member.id}/`, member, card));
  }
  return files;
}

/**
 * The folder is a prefix that must be empty or end in a slash, since it is joined to the file
 * names as it is.
 */
function personaFiles(folder: string, { persona, colour }: Persona, manifest: object): PackFiles {
  return {
    [`${folder}manifest.json`]: JSON.stringify(manifest, null, 2),
    [`${folder}PERSONA.md`]: persona,
    [`${folder}avatar.png`]: portrait(colour),
  };
}
