import type { AutomationProcess } from '#shell/platform/office';

/** COM starts a program with one of these groups of arguments. A program that the user started has none of them. */
const WPS = { markers: [['/automation'], ['-embedding'], ['/embedding']], exitMs: 300 };
/** Word saves its settings when it quits. */
const OFFICE = { markers: [['/automation', '-embedding']], exitMs: 3000 };

/** `exitMs` is how long a program that was told to quit may take to exit by itself. */
export const AUTOMATION_EXES = {
  wps: { processName: 'wps.exe', label: 'WPS', ...WPS },
  wpp: { processName: 'wpp.exe', label: 'WPS 演示', ...WPS },
  word: { processName: 'winword.exe', label: 'Word', ...OFFICE },
  powerpoint: { processName: 'powerpnt.exe', label: 'PowerPoint', ...OFFICE },
};

export type AutomationExe = keyof typeof AUTOMATION_EXES;

export interface ReapInput {
  /** The processes before the conversion. Undefined if they couldn't be listed. */
  before: AutomationProcess[] | undefined;
  startedAtMs: number;
  exe: AutomationExe;
}

/** Allows for the different clocks of the system's process table and of this process. */
const CREATED_SLACK_MS = 2000;

export function isLeftByAutomation(exe: AutomationExe, { commandLine, hasWindow }: AutomationProcess): boolean {
  const { processName, markers } = AUTOMATION_EXES[exe];
  const text = commandLine.toLowerCase();
  return (
    !hasWindow && text.includes(processName) && markers.some((group) => group.every((marker) => text.includes(marker)))
  );
}

/** Selects the processes that the conversion started, and never one that the user opened or works in. */
export function selectNewAutomationProcs(
  { before, startedAtMs, exe }: ReapInput,
  after: AutomationProcess[],
): AutomationProcess[] {
  if (!before) return [];
  return after.filter(
    (each) =>
      !before.some(({ pid }) => pid === each.pid) &&
      isLeftByAutomation(exe, each) &&
      each.createdAt >= startedAtMs - CREATED_SLACK_MS,
  );
}
