export type { Turn, TurnStart } from './turn.ts';
export { TurnRegister } from './turn-register.ts';
