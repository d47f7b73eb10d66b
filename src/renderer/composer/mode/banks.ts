interface Pattern {
  re: RegExp;
  /** Tested against the lower-cased text. */
  low?: true;
  strong?: true;
}

/** Patterns by the name of the feature that they indicate. */
export type Bank = Record<string, Pattern[]>;

const strong = (re: RegExp): Pattern => ({ re, low: true, strong: true });
const weak = (re: RegExp): Pattern => ({ re, low: true });

export const LANG_NAME_RE =
  /\b(?:python|java(?:script)?|typescript|golang|rust|kotlin|php|sql|bash|powershell|html|css)\b|\bc\+\+|\bc#/i;

export const OFFICE: Bank = {
  word文档: [strong(/\bword\b|\bdocx?\b/), weak(/文档|公文|合同/)],
  表格: [strong(/\bexcel\b|\bxlsx?\b|透视表|\bspreadsheet/), weak(/表格|报表|台账/)],
  演示: [strong(/\bpptx?\b|幻灯片|演示文稿/), weak(/汇报|\bslides\b/)],
  办公写作: [strong(/周报|日报|月报|会议纪要|工作总结/), weak(/邮件|通知|报告|简历|\bemail\b/)],
};

export const CODE: Bank = {
  编程语言: [strong(LANG_NAME_RE), weak(/代码|编程|\bcode\b/)],
  程序逻辑: [
    strong(/单元测试|正则表达式|爬虫|递归|\bunit tests?\b/),
    weak(/脚本|算法|函数|程序|对象|接口|\bfunction\b/),
  ],
  调试: [strong(/\bdebug|\btraceback\b|编译错误|空指针|内存泄漏/), weak(/\bbug\b|报错|重构|\brefactor/)],
  开发工具: [strong(/\b(?:git|docker|npm|react|vue|django|kubernetes)\b/), weak(/前端|后端|数据库|\bapi\b/)],
};

export const CREATIVE: Bank = {
  图像创作: [
    strong(/海报|插画|文生图|画一[张幅]|\blogo\b|\bposter\b|\billustration\b/),
    weak(/封面|头像|壁纸|图标|建模/),
  ],
  图像泛词: [weak(/图片|照片|配图|\b(?:image|picture)s?\b/)],
  视频创作: [strong(/文生视频|宣传片|(?:生成|制作|剪辑).{0,8}(?:视频|动画)/), weak(/视频|动画|\bvideo\b/)],
  文艺创作: [weak(/诗歌|写首诗|小说|歌词|漫画|绘本/)],
  设计动词: [strong(/(?:界面|视觉|平面|\bui ?)设计|原型图|配色方案/), weak(/设计|美化|\bdesign\b/)],
};

export const ACTION_RE =
  /写|做|画|生成|制作|创作|设计|实现|开发|修复|修改|优化|\b(?:write|make|create|draw|build|fix|design)\b/i;
export const DOMAIN_NEG_RE = /病历|症状|诊断|法律|诉讼|股票|基金|保险|考试|试题/;
export const INPUT_ONLY_RE = /(?:这[张个份段些]|附件|上传的).{0,6}(?:图|照片|视频|文档)|识别|提取/;
export const OUTPUT_RESCUE_RE = /生成|制作|做成|改成|转成|导出|\b(?:generate|convert|export)\b/;
export const FILM_SCRIPT_RE = /(?:视频|电影|短片|拍摄|分镜|口播|广告)的?脚本/;
export const DATING_OBJ_RE = /(?:找|谈|处|相亲|恋爱|结婚|我)的?对象/;
export const CODE_CONTEXT_RE = new RegExp(`编程|函数|变量|面向对象|源码|编译|${LANG_NAME_RE.source}`, 'i');
export const DESIGN_CREDENTIAL_RE = /设计(?:师|院|专业|资质|证书)/;
export const SHARE_SPAM_RE = /复制.{0,12}打开|点击链接|分享给你/;
export const MATH_MODEL_RE = /数学建模|统计建模|数据建模/;
export const OVER_DESIGN_RE = /过度设计/;
export const ORG_CODE_RE = /(?:机构|信用|股票|基金|银行|行政区划)代码/;
