/** An answer that uses every kind of Markdown the UI renders. */
export function markdownAnswer(question: string, earlier: string | undefined): string {
  // Only the first line is used, cut to 40 characters. `split` returns at least one element even
  // for an empty string, and a blank line falls back to a stock phrase, so the heading always has
  // a topic.
  const topic = question.split('\n')[0]!.trim().slice(0, 40) || '你的问题';
  const opening = earlier ? `接着刚才的「${earlier.trim().slice(0, 20)}」，` : '';
  return `## 关于「${topic}」

${opening}我先说结论：把它拆成**三个小步骤**来做，每一步都有看得见的结果，中途改主意也不浪费。

### 怎么做

1. **说清目标**：做成什么样算完成？写成一句话。
2. **备齐材料**：已有的文件放进项目文件夹，我可以直接读取。
3. **先做一小版**：看过再改，比一次做完更快。
   - 不确定的地方先标出来
   - 需要你决定的，我会停下来问

| 步骤 | 产出 | 大约用时 |
| --- | --- | ---: |
| 说清目标 | 一句话说明 | 5 分钟 |
| 备齐材料 | 文件清单 | 15 分钟 |
| 第一版 | 可以打开看的文件 | 30 分钟 |

### 估算

每一步的用时记为 $t_i$，返工的比例记为 $r$，总用时大约是：

$$
T = (1 + r)\\sum_{i=1}^{n} t_i
$$

换成代码，\`r\` 取 0.2：

\`\`\`python
steps = [5, 15, 30]

def total_minutes(steps, rework=0.2):
    """返回包含返工的总用时。"""
    return sum(steps) * (1 + rework)

print(total_minutes(steps))  # 60.0
\`\`\`

> 这里是开发环境的内置模型，回答由脚本写成。要真正的回答，请在设置里填写模型服务。
`;
}

/**
 * Counts the sections alone; the title and the closing line come on top.
 */
const LONG_BYTES = 200 * 1024;

function longSection(number: number): string {
  return `## ${number}. 第 ${number} 部分

这一段用来检验很长的回答：文字一边到达一边显示，已经显示的部分不应再变动。**重点 ${number}** 后面跟着 \`value_${number}\`，
以及一个公式 $x_{${number}} = \\frac{${number}}{n}$。

- 第一点：数据按顺序到达
- 第二点：滚动保持平稳
  - 嵌套的说明 ${number}

| 指标 | 数值 |
| --- | ---: |
| 序号 | ${number} |
| 平方 | ${number * number} |

\`\`\`ts
export const part${number} = { id: ${number}, square: ${number * number} };
\`\`\`

`;
}

/** About 200 KB. */
export function longAnswer(): string {
  let text = '# 一份很长的报告\n\n';
  let bytes = 0;
  // The size is tested before each section is added, so the text stops with the first section that
  // reaches the limit and overshoots by less than one section.
  for (let number = 1; bytes < LONG_BYTES; number += 1) {
    const section = longSection(number);
    text += section;
    // Measured in UTF-8 bytes because a Chinese character has length 1 but takes three bytes.
    bytes += Buffer.byteLength(section);
  }
  return `${text}到这里全部结束。\n`;
}
