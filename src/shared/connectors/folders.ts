/** In the user's root: everything of their signed connectors. */
export const CONNECTORS_BASE_DIR = 'connectors-v2';
/** In the user's root: the commands through which the agent calls signed connectors. */
export const CONNECTOR_COMMANDS_DIR = `${CONNECTORS_BASE_DIR}/bin`;
/** In the data directory: one folder per built-in connector. */
export const LEGACY_CONNECTORS_DIR = 'connectors';
/** The name of the command list in both of the folders above. The two files differ in shape. */
export const CONNECTOR_CLI_CONFIG_FILE = 'connect_cli_config.json';
