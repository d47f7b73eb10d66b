export * from './element-refs.ts';
export * from './text-match.ts';
export * from './use-editor-element-pick.ts';
