import type { ChatSessionServices } from '../session-services.ts'

/** Stand-ins for what a chat needs beside the launch of its agent, for tests that have nothing to say about it. */
export const quietChatServices = {
  workspaceMcp: undefined,
  nativeHooks: undefined,
  agentEnvironment: async () => ({}),
  parseCodeChangePublished: () => undefined,
  placeTrust: { findUntrusted: () => undefined },
  preTrusts: () => false,
  readCommitted: async () => undefined,
  panelLocationBlock: () => undefined,
  inboxTold: () => {},
  inboxNotTold: () => {},
  recordFact: () => {},
} satisfies Partial<ChatSessionServices>
