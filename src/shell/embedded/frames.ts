import type { Protocol } from 'devtools-protocol';
import type { FieldPicker } from '#shared/desktop/embedded';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { Target } from './targets.ts';

interface Point {
  x: number;
  y: number;
}

/**
 * A frame with a session of its own: the main frame, or one from another host, which runs in another process. Frames of
 * the same host share a session.
 */
export interface PageFrame {
  session: DevToolsSession;
  /** The place of the frame's view in the page. */
  origin(): Promise<Point>;
}

type SetUp = (frame: PageFrame) => Promise<unknown>;

/** Sets up a page's main frame, and each worker and each frame of another site that appears in it. */
export class PageFrames {
  readonly #target: Target;
  readonly #setUp: SetUp;
  readonly #setUpWorker: SetUp;
  readonly #foreign = new Set<PageFrame>();

  constructor(target: Target, setUp: SetUp, setUpWorker: SetUp) {
    this.#target = target;
    this.#setUp = setUp;
    this.#setUpWorker = setUpWorker;
  }

  /** The frames of other sites. */
  get foreign(): PageFrame[] {
    return [...this.#foreign];
  }

  /** Starts the page, which is paused until then. */
  start(): Promise<void> {
    return this.#start({ session: this.#target.session, origin: async () => ({ x: 0, y: 0 }) });
  }

  async #start(frame: PageFrame, setUp = this.#setUp): Promise<void> {
    const { session } = frame;
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId: frameId, type } = targetInfo;
      const child = { session: this.#target.frame(sessionId), origin: () => originOf(frameId, frame) };
      const isWorker = type === 'worker';
      if (!isWorker) {
        this.#foreign.add(child);
        void child.session.closed.then(() => this.#foreign.delete(child));
      }
      // It may already be gone.
      this.#start(child, isWorker ? this.#setUpWorker : this.#setUp).catch(() => undefined);
    });
    // A worker waits even if the filter leaves it out, and would then never start.
    const filter = [{ type: 'iframe' }, { type: 'worker' }];
    await Promise.all([
      setUp(frame),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
  }
}

async function originOf(frameId: string, parent: PageFrame): Promise<Point> {
  const { backendNodeId } = await parent.session.send('DOM.getFrameOwner', { frameId });
  const { left, top } = await boxOf(parent, { backendNodeId }, 'content');
  return { x: left, y: top };
}

/** Returns an element's place in the page, and its size. */
export async function boxOf(
  frame: PageFrame,
  element: Protocol.DOM.GetBoxModelRequest,
  edge: 'border' | 'content' = 'border',
): Promise<FieldPicker['box']> {
  const [{ model }, { x, y }] = await Promise.all([frame.session.send('DOM.getBoxModel', element), frame.origin()]);
  const [left, top, , , right, bottom] = model[edge] as [number, number, number, number, number, number];
  return { left: x + left, top: y + top, width: right - left, height: bottom - top };
}
