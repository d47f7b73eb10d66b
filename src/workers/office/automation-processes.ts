import { parseJson } from '#shared/lib/json';

/** COM starts a program with one of these groups of arguments. A program that the user started has none of them. */
const WPS_MARKERS = [['/automation'], ['-embedding'], ['/embedding']];
const OFFICE_MARKERS = [['/automation', '-embedding']];

export const AUTOMATION_EXES = {
  wps: { processName: 'wps.exe', label: 'WPS', markers: WPS_MARKERS },
  wpp: { processName: 'wpp.exe', label: 'WPS 演示', markers: WPS_MARKERS },
  word: { processName: 'winword.exe', label: 'Word', markers: OFFICE_MARKERS },
  powerpoint: { processName: 'powerpnt.exe', label: 'PowerPoint', markers: OFFICE_MARKERS },
};

export type AutomationExe = keyof typeof AUTOMATION_EXES;

export interface AutomationProcess {
  pid: number;
  ppid: number;
  /** 0 if unknown. */
  createdMs: number;
  commandLine: string;
}

export interface ReapInput {
  /** The processes before the conversion. Undefined if they couldn't be listed. */
  before: AutomationProcess[] | undefined;
  startedAtMs: number;
  exe: AutomationExe;
}

/** Allows for the different clocks of the system's process table and of this process. */
const CREATED_SLACK_MS = 2000;

/** Returns undefined if the text is not a process list. */
export function parseProcList(text: string): AutomationProcess[] | undefined {
  const parsed = parseJson(text.trim());
  if (typeof parsed !== 'object' || parsed === null) return undefined;
  // PowerShell prints a list with one element as that element.
  return [parsed].flat().flatMap((raw: unknown) => normalizeProc(Object(raw) as Record<string, unknown>) ?? []);
}

function normalizeProc(raw: Record<string, unknown>): AutomationProcess | undefined {
  const finite = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);
  const pid = finite(raw.processId);
  if (pid <= 0) return undefined;
  const commandLine = typeof raw.commandLine === 'string' ? raw.commandLine : '';
  return { pid, ppid: finite(raw.parentProcessId), createdMs: finite(raw.createdMs), commandLine };
}

function isAutomationCmdline(exe: AutomationExe, commandLine: string): boolean {
  const { processName, markers } = AUTOMATION_EXES[exe];
  const text = commandLine.toLowerCase();
  return text.includes(processName) && markers.some((group) => group.every((marker) => text.includes(marker)));
}

/** Selects the processes that the conversion started, and never one that the user opened. */
export function selectNewAutomationProcs(
  { before, startedAtMs, exe }: ReapInput,
  after: AutomationProcess[],
): AutomationProcess[] {
  if (!before) return [];
  return after.filter(
    ({ pid, commandLine, createdMs }) =>
      !before.some((known) => known.pid === pid) &&
      isAutomationCmdline(exe, commandLine) &&
      (createdMs === 0 || createdMs >= startedAtMs - CREATED_SLACK_MS),
  );
}
