/*
 * Holds the quick actions that work without the gallery, in the same shape as the gallery's
 * payload, so the rail treats both alike. Icons travel as file names: `category` looks up the name
 * for an icon, and the rail turns it back into the icon through the same map. The import from
 * `quick-actions.ts` must stay type-only, since that module imports `PRESET_PAYLOAD` from here at
 * run time.
 */
import {
  BookOpen,
  Bug,
  CalendarDays,
  ChartColumn,
  Code,
  FileText,
  FlaskConical,
  FolderOpen,
  GitBranch,
  Globe,
  Image,
  Languages,
  LayoutTemplate,
  Lightbulb,
  type LucideIcon,
  Mail,
  Palette,
  PenLine,
  Presentation,
  Search,
  Table,
  Workflow,
} from 'lucide-react';
import type { QuickActionPayload, QuickCategory } from './quick-actions.ts';

/** The gallery's icon files that the built-in actions draw without a network. */
export const FILE_TO_LOCAL = new Map<string, LucideIcon>([
  ['d45ae0c7eac541c1b437bb212d27ceb4.png', FileText],
  ['701fd312bd674a42b6c0510f7a3a6f22.svg', Table],
  ['a8fe289ecf77421396091062f3f32383.png', FolderOpen],
  ['78e1e33109594f889ffe11d4bc87ab5d.svg', Code],
  ['8b68c154508f4d4eae1bd58be0b90db9.svg', Workflow],
  ['df3de7006b804bc38b1f9e5a78247699.svg', LayoutTemplate],
  ['28c06725068e4be6961e452f1c3f1ed2.svg', PenLine],
  ['ecf43bf569c744ebbaf8c1f6f319f82a.png', ChartColumn],
  ['19646a0baf874c61ac58bd25c9dee19e.svg', Presentation],
  ['7358ce62ae1b4c7aaf3427256630d628.svg', Mail],
  ['22f3f1cfe4934cef8b6af3e9859f0408.svg', CalendarDays],
  ['fad4783e94514ae2bec7470298439e8d.png', Search],
  ['06aff64c04794dd5bbc7f3671acad628.svg', Languages],
  ['0c1d4968546c43788cda589fa1cb1ff7.png', BookOpen],
  ['2f394adabc7c4fe58409dc950250457d.png', Bug],
  ['b71272c3f67a4d2094d0c2953fd61ecd.png', FlaskConical],
  ['aa60e52c4a7d44a59d5e8252b64a6d42.png', GitBranch],
  ['47c30cc197054168a18545952da66a56.svg', Globe],
  ['f7211121531146a4930d821e5a8f7f2d.svg', Image],
  ['1683757f66b84430bdb18ffbbf89b7e4.png', Palette],
  ['29400c38d077455aa249be514a689641.svg', Lightbulb],
]);

/**
 * Builds a category whose chips all carry the category's own icon. The keys of `prompts` become
 * the chip names, in the order written; purely numeric names would move to the front.
 */
function category(category_name: string, icon: LucideIcon, prompts: Record<string, string>): QuickCategory {
  // The icon must be in `FILE_TO_LOCAL`. Otherwise `find` gives undefined and the destructuring
  // throws while the module loads. If two files shared an icon, the first would be taken.
  const [file] = [...FILE_TO_LOCAL].find(([, drawn]) => drawn === icon)!;
  const chips = Object.entries(prompts).map(([chip_name, content]) => ({ chip_name, content, icon: file }));
  return { category_name, icon: file, chips };
}

/**
 * The `support_mode` strings must match those in `resolveSupportedScenes`. As `code` lacks
 * `cloud_sandbox`, the cloud environment is offered just `devu` and `design`.
 */
export const PRESET_PAYLOAD: QuickActionPayload = {
  version: 1,
  data: [
    {
      scene: 'devu',
      support_mode: ['local_win', 'cloud_sandbox'],
      task_categories: [
        category('写文稿', FileText, {
          写一份周报: '帮我写一份本周的周报，先问清我做了什么。',
          润色文稿: '润色下面的文稿，保留原意，并说明改了什么：',
        }),
        category('看表格', Table, {
          分析表格: '分析这张表格，写出三条结论和依据。',
          合并表格: '把这几张表格合并成一张。',
        }),
        category('理资料', FolderOpen, { 整理文件夹: '按类型整理这个文件夹，动手之前先给我看计划。' }),
      ],
    },
    {
      scene: 'code',
      support_mode: ['local_win'],
      task_categories: [
        category('读代码', Code, { 了解项目: '介绍这个项目的结构、入口和运行方法。' }),
        category('查问题', Bug, { 排查报错: '找出下面这个报错的原因并修复：', 编写测试: '为最近改动的代码编写测试。' }),
      ],
    },
    {
      scene: 'design',
      support_mode: ['local_win', 'cloud_sandbox'],
      task_categories: [
        category('画图示', Workflow, { 画流程图: '把下面的步骤画成流程图：' }),
        category('做页面', LayoutTemplate, { 做介绍页: '做一个单文件的产品介绍页。' }),
      ],
    },
  ],
};
