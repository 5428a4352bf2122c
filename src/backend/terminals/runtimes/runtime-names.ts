/** What a runtime is for, as its manifest says it, when it isn't for one agent. */
export const shellRuntimeName = 'shell'
export const scriptRuntimeName = 'script'

/** Where a runtime holds the script that brings MCP to agents over pipes. Later versions look for it there, too. */
export const mcpProxyPath = 'mcp-proxy.mjs'
