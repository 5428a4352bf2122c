/*
 * Switches a server on or off in the first settings file that defines it. The files come from the
 * user's or the project's scope, and later ones stay untouched.
 */
import { recordOf } from '#common/json/read.ts'
import { editJsonFile, readJsonFile } from '../shared/json-settings-file.ts'
import type { JsonMcpDefinition } from './json-mcp-support.ts'
import { noSuchServer, type McpSupport } from './mcp-support.ts'
import { refuseUntrustedLink } from './project-links.ts'

/** The `setEnabled` of a program whose JSON files hold a member `enabled` for each server. */
export function setEnabledMember(definition: JsonMcpDefinition): NonNullable<McpSupport['setEnabled']> {
  const { key = 'mcpServers', project, user } = definition
  return async (context, { name, scope }, enabled) => {
    const { cwd, env } = context
    // Without a folder or project files the list is empty, so the call ends in `noSuchServer`.
    for (const path of scope === 'user' ? [user(env)] : (cwd !== null && project?.(cwd)) || []) {
      if (!Object.hasOwn(recordOf((await readJsonFile(path, definition))[key]) ?? {}, name)) continue
      // This must come before the edit, so that a refusal leaves the file unchanged.
      refuseUntrustedLink(context, scope, path)
      return editJsonFile(path, definition, () => [{ path: [key, name, 'enabled'], value: enabled }])
    }
    throw noSuchServer(name)
  }
}
