export { type Runtime, type RuntimeDeps, createRuntime } from './create-runtime.ts';
