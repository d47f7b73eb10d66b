export type { Turn } from './turn.ts';
export { TurnRegister } from './turn-register.ts';
