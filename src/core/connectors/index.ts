export { connectorOfSkill } from './activation/owner-marker.ts';
export { type Connectors, createConnectors } from './create-connectors.ts';
