/** What goes wrong in a JSON-RPC conversation, and in one with an agent. */
export const rpcCodes = {
  parseError: -32700,
  invalidRequest: -32600,
  methodNotFound: -32601,
  invalidParams: -32602,
  internalError: -32603,
  cancelled: -32800,
  /** Agents ask for a sign-in with it, and it stands for whatever else a server has to say. */
  serverError: -32000,
  resourceNotFound: -32002,
} as const
