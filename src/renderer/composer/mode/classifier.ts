import type { DevuMode } from '#shared/chat/chat';
import * as patterns from './banks.ts';

/** The order decides ties. */
const MODES = ['devu', 'code', 'design'] as const;
const DEFAULT_MODE: DevuMode = 'devu';
const STRONG = 3;
const SHORT_PROMPT_LENGTH = 8;
/** A request states its intent early. What follows is usually pasted material, which can be very long. */
const READ_LENGTH = 4000;

/** 3 for a strong pattern, 2 for a weak one with an action verb, 1 for a weak one alone. */
type Scores = Map<string, number>;
type Evidence = Record<DevuMode, Scores>;

interface Decision {
  fire: boolean;
  mode?: 'code' | 'design';
  confidence: number;
  reason: 'no_hit' | 'conflict_hold' | 'office_hold' | 'strong' | 'dual_ambig' | 'manual';
  evidence: Evidence;
  conflictWith: DevuMode[];
}

/** A mode that the user chose always wins. Otherwise only a clear request for code or design work changes the mode. */
export function routeAutoMode(prompt: string, manual?: DevuMode): { mode: DevuMode; decision: Decision } {
  const decision = manual ? hold('manual', collectEvidence('')) : classifyAutoMode(prompt);
  return { mode: manual ?? decision.mode ?? DEFAULT_MODE, decision };
}

function hold(reason: Decision['reason'], evidence: Evidence, conflictWith: DevuMode[] = []): Decision {
  return { fire: false, confidence: 0, reason, evidence, conflictWith };
}

function classifyAutoMode(prompt: string): Decision {
  const evidence = collectEvidence(prompt.slice(0, READ_LENGTH));
  const total = (mode: DevuMode) => [...evidence[mode].values()].reduce((sum, score) => sum + score, 0);
  const top = (mode: DevuMode) => Math.max(0, ...evidence[mode].values());
  const [highest = 0, secondHighest = 0] = MODES.map(top).toSorted((a, b) => b - a);
  if (highest < 2) return hold('no_hit', evidence);

  let label: DevuMode = MODES.reduce((best, mode) => (total(mode) > total(best) ? mode : best));
  const others = MODES.filter((mode) => mode !== label);
  const tied = others.filter((mode) => total(mode) === total(label));
  if (tied.length > 0 && secondHighest >= STRONG) {
    const namesLanguage = label === 'devu' && tied.includes('code') && evidence.code.get('编程语言') === STRONG;
    const rivals = others.filter((mode) => tied.includes(mode) || top(mode) >= STRONG);
    if (!namesLanguage) return hold('conflict_hold', evidence, rivals);
    label = 'code';
  }
  if (label === 'devu') return hold('office_hold', evidence);
  const certainty =
    top(label) === STRONG
      ? ({ confidence: 0.85, reason: 'strong' } as const)
      : ({ confidence: 0.6, reason: 'dual_ambig' } as const);
  return { fire: true, mode: label, ...certainty, evidence, conflictWith: [] };
}

function scoreMode(text: string, lower: string, bank: patterns.Bank): Scores {
  const scores: Scores = new Map();
  const weakScore = patterns.ACTION_RE.test(text) ? 2 : 1;
  for (const [feature, candidates] of Object.entries(bank)) {
    const hits = candidates.filter(({ re, low }) => re.test(low ? lower : text));
    if (hits.length > 0) scores.set(feature, hits.some(({ strong }) => strong) ? STRONG : weakScore);
  }
  return scores;
}

/** Scores the text, then removes the hits that the surrounding words show to be misleading. */
function collectEvidence(text: string): Evidence {
  const lower = text.toLowerCase();
  const devu = scoreMode(text, lower, patterns.OFFICE);
  const code = scoreMode(text, lower, patterns.CODE);
  const design = scoreMode(text, lower, patterns.CREATIVE);
  const has = (pattern: RegExp) => pattern.test(text);
  const dropWeak = (scores: Scores, feature: string) => scores.get(feature) !== STRONG && scores.delete(feature);
  const keepStrong = () =>
    [devu, code, design].forEach((scores) => scores.forEach((_, name) => dropWeak(scores, name)));

  if (has(patterns.DOMAIN_NEG_RE)) {
    keepStrong();
    design.delete('图像泛词');
    design.delete('文艺创作');
  }
  if (has(patterns.INPUT_ONLY_RE) && !patterns.OUTPUT_RESCUE_RE.test(lower)) {
    design.delete('图像泛词');
    devu.delete('word文档');
    dropWeak(design, '视频创作');
  }
  if (has(patterns.FILM_SCRIPT_RE) && !has(patterns.LANG_NAME_RE)) {
    code.delete('程序逻辑');
    code.delete('编程语言');
    design.set('视频创作', STRONG);
  }
  if (has(patterns.DATING_OBJ_RE) && !has(patterns.CODE_CONTEXT_RE)) code.delete('程序逻辑');
  if (has(patterns.DESIGN_CREDENTIAL_RE) || has(patterns.OVER_DESIGN_RE)) dropWeak(design, '设计动词');
  if (has(patterns.SHARE_SPAM_RE)) design.delete('文艺创作');
  if (text.includes('开奖') || has(patterns.MATH_MODEL_RE)) design.delete('图像创作');
  if (has(patterns.ORG_CODE_RE) && !has(patterns.CODE_CONTEXT_RE)) code.delete('编程语言');
  if (Array.from(text).length < SHORT_PROMPT_LENGTH) keepStrong();
  return { devu, code, design };
}
