export { createAgentHandlers } from './agent/handlers.ts';
export { createEventSink } from './event-sink.ts';
export { createChatHandlers, createTurnsArea } from './handlers.ts';
