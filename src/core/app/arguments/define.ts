import * as z from 'zod/mini';
import type { BridgeHandlers } from '#shared/bridge/contract';
import type { SettledPath } from '#shared/bridge/files';

type Area = keyof BridgeHandlers;
type ParametersOf<F> = F extends (...args: infer P) => unknown ? P : never;

/** One schema per parameter, for each operation that has parameters. */
type Schemas<A extends Area> = {
  [K in keyof BridgeHandlers[A] as ParametersOf<BridgeHandlers[A][K]> extends [] ? never : K]: SchemaList<
    ParametersOf<BridgeHandlers[A][K]>
  >;
};
type SchemaList<P> = { [I in keyof P]-?: z.ZodMiniType<P[I]> };

/** The operations with a schema that rejects a value which the contract allows, or lacks an optional field. */
type TooStrict<A extends Area, S> = {
  [K in keyof S]: K extends keyof BridgeHandlers[A]
    ? false extends Accepts<S[K], ParametersOf<BridgeHandlers[A][K]>>
      ? K
      : never
    : K;
}[keyof S];
type Accepts<List, P> = {
  [I in keyof List & `${number}`]: P[I & keyof P] extends z.output<List[I]>
    ? [MissingField<z.output<List[I]>, P[I & keyof P]>] extends [never]
      ? true
      : false
    : false;
}[keyof List & `${number}`];

/** The fields of the parameter that its schema doesn't name, so that they would reach the handler unchecked. */
type MissingField<Output, P> = unknown extends Output
  ? never
  : P extends readonly (infer Item)[]
    ? MissingField<Output extends readonly (infer Checked)[] ? Checked : never, Item>
    : P extends object
      ? Exclude<keyof P, FieldOf<Output>> | { [K in keyof P]-?: MissingField<ValueOf<Output, K>, P[K]> }[keyof P]
      : never;
type FieldOf<T> = T extends object ? keyof T : never;
type ValueOf<T, K> = T extends object ? (K extends keyof T ? T[K] : never) : never;

export type AreaSchemas = Partial<Record<string, readonly z.ZodMiniType[]>>;

interface AreaArguments<A extends Area> {
  area: A;
  /** Called on the area's first use, so that building schemas adds nothing to the start. */
  create: () => AreaSchemas;
}

/** Has an entry for each area in which some operation has parameters. */
export type ArgumentTable = { [A in Area as keyof Schemas<A> extends never ? never : A]: AreaArguments<A> };

/** Declares an area's argument schemas. One that is missing, too loose or too strict is a compile error. */
export function defineArguments<A extends Area, S extends Schemas<A>>(
  area: A,
  create: () => S,
  ..._mismatch: [TooStrict<A, S>] extends [never] ? [] : [aSchemaIsTooStrict: TooStrict<A, S>]
): AreaArguments<A> {
  return { area, create: create as () => AreaSchemas };
}

export const text = z.string();
export const settledPath = text as z.ZodMiniType as z.ZodMiniType<SettledPath>;
export const optionalText = z.optional(text);
export const texts = z.array(text);
export const flag = z.boolean();
export const optionalFlag = z.optional(flag);
export const optionalNumber = z.optional(z.number());
export const folderOwner = z.object({ workspaceId: optionalText, conversationId: optionalText });

/** Accepts anything. For a value that the handler checks itself, because it has its own reply to a wrong one. */
export function checkedByHandler<T>(): z.ZodMiniType<T> {
  return z.optional(z.unknown()) as z.ZodMiniType as z.ZodMiniType<T>;
}
