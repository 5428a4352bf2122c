/**
 * Settings that nothing follows yet, as the screens that will are still to be built. No page, search, link or tool offers them.
 * Who builds the reader takes its setting off this list.
 */
export const unreadSettings: ReadonlySet<string> = new Set([
  // The maker's `qm` tool, which doesn't exist.
  'agents.quillmere-mcp',
  // No notice suggests a next step.
  'notifications.offers.desktop',
  'notifications.offers.in-app',
])

/** Of each agent: none of them publishes artifacts by itself. */
const unreadAgentSetting = /^agents\..+\.(?:artifacts-by-default|artifact-comment-turns)$/

export const isUnreadSetting = (id: string): boolean => unreadSettings.has(id) || unreadAgentSetting.test(id)
