/** The runtime of shells, as its manifest names it. Other runtimes have the name of an agent. */
export const shellRuntimeName = 'shell'
export const scriptRuntimeName = 'script'

/**
 * The place of the script, within a runtime, that connects agents with MCP servers over pipes. Later versions look for
 * it there, too.
 */
export const mcpProxyPath = 'mcp-proxy.mjs'
