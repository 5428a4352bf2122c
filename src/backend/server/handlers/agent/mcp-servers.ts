/*
 * Checks the shape of MCP requests and hands them to the server service or, for steps of a login
 * under way, to `mcpLogins`. The schemas grow from one another: an agent with its folder and
 * account, then a named server in a scope, then a switch on it. Most service methods take the
 * checked object as it is; listing takes separate arguments and builds that object here.
 */
import { z } from 'zod'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, flag, id, optional, optionalText, orNull } from '../checked.ts'

const scope = z.enum(['user', 'project'])
const target = z.object({ adapterId: id, cwd: orNull(id), accountId: orNull(id) })
const server = target.extend({ name: id, scope })
/**
 * `scope` says where the server is defined and `level` how far the switch reaches, so a user
 * server can be off for one project. Without `tool` the switch is for the whole server.
 */
const toggle = server.extend({
  scope: optional(scope),
  level: z.enum(['global', 'project']),
  enabled: z.boolean(),
  tool: optional(id),
})
// The service words what is wrong with a name or a definition.
const newServer = target.extend({
  scope,
  name: z.unknown().optional(),
  definition: z.unknown().optional(),
  replace: optional(z.boolean()),
})
/**
 * The source must be named in full, but the target's name may be left out.
 */
const copy = z.object({ from: server, to: server.extend({ name: optional(id) }) })

export const createMcpServerHandlers = ({ mcpServers, launching }: Pick<BackendServices, 'mcpServers' | 'launching'>) =>
  ({
    listMcpServers: checked([id, optionalText, optionalText], (adapterId, cwd, accountId) =>
      mcpServers.listMcpServers({ adapterId, cwd: cwd ?? null, accountId }),
    ),
    setMcpEnabled: checked([toggle], mcpServers.setMcpEnabled),
    addMcpServer: checked([newServer], mcpServers.addMcpServer),
    copyMcpServer: checked([copy], mcpServers.copyMcpServer),
    removeMcpServer: checked([server], mcpServers.removeMcpServer),
    listMcpTools: checked([server, flag], mcpServers.listMcpTools),
    listMcpAuthStatus: checked([target, flag], mcpServers.listMcpAuthStatus),
    startMcpLogin: checked([server], mcpServers.startMcpLogin),
    submitMcpLoginCallback: checked([id, id], launching.mcpLogins.submitCallback),
    approveMcpLoginConsent: checked([id], launching.mcpLogins.approveConsent),
    cancelMcpLogin: checked([id], launching.mcpLogins.cancel),
    logoutMcpServer: checked([server], mcpServers.logoutMcpServer),
  }) satisfies HandlerSet<'agent'>
