import type { BridgeHandlers } from '#shared/bridge/contract';
import type { UserArea } from './user-scope.ts';

/** Several features may contribute operations to the same bridge area. */
type FeatureHandlers = { [A in keyof BridgeHandlers]?: Partial<BridgeHandlers[A]> };

/**
 * What an area's `createX(deps)` returns, next to the services that other areas need. Return it with
 * `satisfies Feature`, or redeclare `handlers` in the return type: the missing-handler check needs the exact type.
 */
export interface Feature {
  handlers?: FeatureHandlers;
  /** Entered in this order and left in reverse. */
  userAreas?: readonly UserArea[];
  /**
   * Runs after each sign-in, a restored one included, once the user areas are entered. The hooks of all features run
   * concurrently. `signal` aborts on the next change of the auth status.
   */
  onSignIn?(signal: AbortSignal): void | Promise<void>;
  onSignOut?(): void | Promise<void>;
  /** Runs before anything else when a login session ends: on a sign-out, a user switch and quit. Must not throw. */
  invalidateSession?(): void;
  /** Starts as soon as the application quits and runs beside the disposal, for cleanup that may be slow. */
  onQuit?(): Promise<void>;
  dispose?(): void | Promise<void>;
}
