/** The settings that the agent ships. People have written notes between them. */
export const CONFIG_TEMPLATE = `version: 2.4
permissions:
  # Switches all checks off.
  enabled: true
  permission_mode: normal # normal, strict
  tools:
    read_file: allow
    bash: "allow" # ask, allow, deny
    mcp_free_search: allow
    mcp_paid_search: allow
    mcp_fetch_webpage: allow
  file_guard:
    enabled: true
    # Outside of the project folder.
    defaults:
      write: allow
      read: allow
      exec: allow
log_level: info
`;
