type Signature = (...args: never[]) => Promise<unknown>;

/** `signature` exists only as a type. */
export interface Operation<F extends Signature = Signature> {
  kind: 'operation';
  signature?: F;
}

/** `payload` exists only as a type. */
export interface Push<P = unknown> {
  kind: 'push';
  payload?: P;
}

/** Declares a request from the page to the core, with the signature that the page calls. */
export function operation<F extends Signature>(): Operation<F> {
  return { kind: 'operation' };
}

/** Declares a message from the core to the page. The page subscribes to `changed` with `onChanged`. */
export function push<P>(): Push<P> {
  return { kind: 'push' };
}
