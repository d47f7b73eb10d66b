/** Files that an installation ships next to the agent executable. */

export const CONFIG_TEMPLATE = `# Settings of the agent. The desktop keeps its own sections up to date.
permissions:
  enabled: true
  permission_mode: strict
  tools:
    bash: ask
    mcp_free_search: ask
    mcp_paid_search: ask
    mcp_fetch_webpage: ask
  file_guard:
    enabled: true
    defaults:
      read: ask
      write: ask
      exec: allow
`;

/**
 * Written for the model, so nothing in this text enforces a rule. `layOutAgent` copies it into the
 * packaged resources, which means that an edit reaches an installation only when it is laid out
 * again.
 */
export const BUILTIN_RULES = `You are a work assistant on the user's own computer. Answer in the user's language.
Use the tools to look at the files of the project folder before you speak about them, and to do what was asked.
Keep a to-do list when a task has several steps. Ask the user when a decision is theirs.
When a tool was refused, do not try the same thing another way; say what you need.
`;
