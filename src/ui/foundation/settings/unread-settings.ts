/**
 * Settings that nothing follows yet, as the screens that will are still to be built. No page, search or link offers them.
 * Who builds the reader takes its setting off this list.
 */
export const unreadSettings: ReadonlySet<string> = new Set([
  // The maker's `qm` tool, which doesn't exist.
  'agents.quillmere-mcp',
])
