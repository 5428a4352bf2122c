/**
 * Settings that no code reads yet, since their screens are still to be built. No page, search, link or tool offers
 * them. Whoever builds the screen takes its setting off this list.
 */
export const unreadSettings: ReadonlySet<string> = new Set([
  // The maker's `qm` tool, which doesn't exist.
  'agents.quillmere-mcp',
  // No notice suggests a next step.
  'notifications.offers.desktop',
  'notifications.offers.in-app',
])

/** The unread settings of each agent, since no agent publishes artifacts by itself. */
const unreadAgentSetting = /^agents\..+\.(?:artifacts-by-default|artifact-comment-turns)$/

export const isUnreadSetting = (id: string): boolean => unreadSettings.has(id) || unreadAgentSetting.test(id)
