import { create } from 'zustand';
import type { CloudTransferProgress } from '#shared/drive/files';

const UPLOAD_TASK_SUCCESS_MS = 4000;
const UPLOAD_TASK_CANCELED_MS = 3000;
const ENDED_TRANSFERS_MAX = 500;

type Kind = CloudTransferProgress['kind'];

/** One card: an action of the user, which may move several files. A failed task is removed. */
export interface UploadTask {
  id: string;
  kind: Kind;
  name: string;
  /** A running download is "uploading" too. */
  status: 'uploading' | 'success' | 'canceled';
  done: number;
  total: number;
  progressLabel?: string;
  cancelLabel?: string;
  successLabel?: string;
  detail?: string;
  bytesLoaded: number;
  /** 0 while unknown. */
  bytesTotal: number;
  bytesPerSecond: number;
  currentName?: string;
  startedAt: number;
}

export interface TransferStart {
  /** Empty for a transfer without a card. */
  taskId: string;
  rowId?: string;
  name: string;
  kind: Kind;
  total?: number | null;
  inflightKey?: string;
  /** The running transfer that this one has joined. The core doesn't know the id of a mirror. */
  mirrorOf?: string;
  /** The record that sums up a folder, and its bytes before this member. */
  aggregateOf?: string;
  aggregateBase?: number;
}

export interface TransferRecord extends TransferStart {
  id: string;
  total: number | null;
  loaded: number;
  speed: number;
  /** The time of the last event; 0 before the first. */
  lastAt: number;
  seq: number;
}

interface TransferState {
  tasks: UploadTask[];
  transfers: Record<string, TransferRecord>;
  begin(task: Pick<UploadTask, 'name' | 'total' | 'progressLabel' | 'cancelLabel'> & { kind?: Kind }): string;
  /** A folder's number of files is known only after its task has begun. */
  setDone(taskId: string, done: number, total?: number): void;
  succeed(taskId: string, texts?: { label?: string; detail?: string }): void;
  cancel(taskId: string): void;
  drop(taskId: string): void;
  beginTransfer(id: string, start: TransferStart): void;
  setTransferTotal(id: string, total: number | null): void;
  advanceAggregate(id: string, bytes: number): void;
  applyTransferProgress(event: CloudTransferProgress): void;
  endTransfer(id: string): void;
  rowBytes(rowId: string): { loaded: number; total: number; speed: number };
  transfersOfTask(taskId: string): TransferRecord[];
}

const latest = (records: TransferRecord[]) => records.toSorted((a, b) => a.seq - b.seq).at(-1);

/** An aggregate never goes back and never passes its total. */
const raised = ({ loaded, total }: TransferRecord, bytes: number) =>
  Math.max(loaded, Math.min(total || Infinity, bytes));

function smoothedSpeed({ speed, lastAt, loaded: lastLoaded }: TransferRecord, loaded: number, now: number): number {
  const delta = loaded - lastLoaded;
  if (lastAt <= 0 || now <= lastAt || delta === 0) return speed;
  if (delta < 0) return 0;
  const instant = (delta * 1000) / (now - lastAt);
  return speed === 0 ? instant : 0.6 * speed + 0.4 * instant;
}

function cardFields(shown: TransferRecord | undefined): Partial<UploadTask> {
  const bytes = { bytesLoaded: shown?.loaded ?? 0, bytesTotal: shown?.total ?? 0, bytesPerSecond: shown?.speed ?? 0 };
  return { ...bytes, ...(shown && { currentName: shown.name }) };
}

export function createUploadTaskStore(log: (line: string) => void) {
  let seq = 0;
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  const endedTransfers = new Set<string>();
  const logged = new Set<string>();

  function logOnce(id: string, what: string, details: string): void {
    if (logged.has(what + id)) return;
    if (logged.size >= ENDED_TRANSFERS_MAX) logged.clear();
    logged.add(what + id);
    log(`[transfer-progress] ${what} ${details}`);
  }

  return create<TransferState>()((set, get) => {
    const records = () => Object.values(get().transfers);
    const keep = (test: (record: TransferRecord) => boolean) =>
      Object.fromEntries(
        records()
          .filter(test)
          .map((record) => [record.id, record]),
      );
    const changed = (id: string, change: Partial<UploadTask>) =>
      get().tasks.map((task) => (task.id === id ? { ...task, ...change } : task));

    function put(record: TransferRecord, card?: Partial<UploadTask>): void {
      set({
        transfers: { ...get().transfers, [record.id]: record },
        ...(card && { tasks: changed(record.taskId, card) }),
      });
    }

    function finish(id: string, change: Partial<UploadTask>, showMs: number): void {
      set({ tasks: changed(id, change), transfers: keep(({ taskId }) => taskId !== id) });
      clearTimeout(timers.get(id));
      timers.set(
        id,
        setTimeout(() => get().drop(id), showMs),
      );
    }

    function applyTransferProgress(event: CloudTransferProgress): void {
      const { transferId: id, kind } = event;
      const mirrors = records().filter(({ mirrorOf }) => mirrorOf === id);
      const [mirror] = mirrors;
      // The task that started the transfer may be gone while a mirror still follows it.
      const base: TransferRecord | undefined =
        get().transfers[id] ??
        (mirror && {
          id,
          kind,
          taskId: mirror.taskId,
          inflightKey: mirror.inflightKey,
          name: mirror.name,
          loaded: 0,
          total: null,
          speed: 0,
          lastAt: 0,
          seq: 0,
        });
      if (!base) {
        if (!endedTransfers.has(id)) logOnce(id, '忽略未登记的传输', `id=${id} kind=${kind} loaded=${event.loaded}`);
        return;
      }
      const lastAt = Date.now();
      const loaded = Math.max(0, event.loaded);
      const speed = smoothedSpeed(base, loaded, lastAt);
      const progress = { loaded, speed, lastAt, total: event.total ?? base.total, name: event.name || base.name };
      const transfers = { ...get().transfers };
      const followers = [base, ...mirrors];
      for (const record of followers) {
        transfers[record.id] = { ...record, ...progress };
        const aggregate = transfers[record.aggregateOf ?? ''];
        if (aggregate)
          transfers[aggregate.id] = {
            ...aggregate,
            speed,
            lastAt,
            loaded: raised(aggregate, (record.aggregateBase ?? 0) + loaded),
          };
      }

      const isAffected = (task: UploadTask) => followers.some(({ taskId }) => taskId === task.id);
      const hasCard = get().tasks.some(isAffected);
      const tasks = get().tasks.map((task) => {
        if (!isAffected(task)) return task;
        const own = Object.values(transfers).filter(({ taskId }) => taskId === task.id);
        return { ...task, ...cardFields(latest(own.filter(({ aggregateOf }) => !aggregateOf)) ?? latest(own)) };
      });
      set({ transfers, ...(hasCard && { tasks }) });
      const taskId = base.taskId || '(空)';
      if (hasCard) logOnce(id, '收到进度', `id=${id} taskId=${taskId} kind=${kind} ${loaded}/${event.total ?? '?'}`);
      else logOnce(id, '进度找不到对应卡片', `taskId=${taskId} id=${id}`);
    }

    return {
      tasks: [],
      transfers: {},
      applyTransferProgress,

      begin({ total, kind = 'upload', ...texts }) {
        const startedAt = Date.now();
        const id = `upload-${startedAt}-${++seq}`;
        const bytes = { bytesLoaded: 0, bytesTotal: 0, bytesPerSecond: 0 };
        const task: UploadTask = {
          ...texts,
          ...bytes,
          id,
          kind,
          startedAt,
          status: 'uploading',
          done: 0,
          total: Math.max(1, total),
        };
        set({ tasks: [...get().tasks, task] });
        return id;
      },
      setDone: (id, done, total) => set({ tasks: changed(id, { done, ...(total && { total }) }) }),
      succeed(id, { label, detail } = {}) {
        const done = get().tasks.find((task) => task.id === id)?.total;
        finish(id, { status: 'success', done, successLabel: label, detail }, UPLOAD_TASK_SUCCESS_MS);
      },
      cancel: (id) => finish(id, { status: 'canceled' }, UPLOAD_TASK_CANCELED_MS),
      drop(id) {
        clearTimeout(timers.get(id));
        timers.delete(id);
        set({ tasks: get().tasks.filter((task) => task.id !== id), transfers: keep(({ taskId }) => taskId !== id) });
      },

      beginTransfer(id, start) {
        endedTransfers.delete(id);
        const source = get().transfers[start.mirrorOf ?? ''];
        const total = start.total ?? source?.total ?? null;
        const record = {
          ...start,
          id,
          total,
          loaded: source?.loaded ?? 0,
          speed: source?.speed ?? 0,
          lastAt: 0,
          seq: ++seq,
        };
        // A folder shows one bar, so its members leave the card alone.
        put(record, start.aggregateOf ? undefined : { ...cardFields(record), bytesTotal: total || source?.total || 0 });
      },
      setTransferTotal(id, total) {
        const record = get().transfers[id];
        if (record) put({ ...record, total }, { bytesTotal: total ?? 0 });
      },
      advanceAggregate(id, bytes) {
        const record = get().transfers[id];
        if (!record) return;
        const loaded = raised(record, bytes);
        if (loaded > record.loaded) put({ ...record, loaded }, { bytesLoaded: loaded });
      },
      endTransfer(id) {
        if (endedTransfers.size >= ENDED_TRANSFERS_MAX) endedTransfers.clear();
        endedTransfers.add(id);
        if (get().transfers[id]) set({ transfers: keep((record) => record.id !== id) });
      },

      rowBytes(rowId) {
        const record = rowId ? latest(records().filter((each) => each.rowId === rowId)) : undefined;
        return { loaded: record?.loaded ?? 0, total: record?.total ?? 0, speed: record?.speed ?? 0 };
      },
      transfersOfTask: (taskId) => records().filter((record) => record.taskId === taskId),
    };
  });
}
