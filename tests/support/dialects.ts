/** The ways in which the development agent and cloud can speak to the app. Pass `env` to `setUpJourney` through `prepare`. */
export const DIALECTS = [
  { dialect: 'usual', env: {} },
  { dialect: 'alternate', env: { ZARN_AGENT_DIALECT: 'alternate', ZARN_CLOUD_DIALECT: 'alternate' } },
  { dialect: 'alternate over WebSocket', env: { ZARN_AGENT_DIALECT: 'alternate', ZARN_E2A_TRANSPORT: 'ws' } },
];
