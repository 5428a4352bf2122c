/*
 * Lets agents read a repository and change how it is named, described and synced. Both tools first
 * turn their argument into a repository id and then read the settings through the edit port, which
 * refuses nothing itself but answers undefined for an unknown id. An update reads the settings
 * before and after the patch and reports only the fields that differ. Trust and Run commands can
 * be read here but are no arguments of the update.
 */
import { z } from 'zod'
import type { RepoPatch, RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { isBranchPrefix, maxBranchPrefixLength } from '#contract/settings/texts.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { PlacesPort } from '../ports/places/places-port.ts'
import { recordAnswer } from '../server/answers.ts'
import { detailArgument } from '../server/paging.ts'
import { badArgument, unknownId } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'

export function createRepoEditPort(db: AppDatabase, updateRepo: (id: string, patch: RepoPatch) => RepoRecord) {
  function read(repoId: string) {
    // All repositories are loaded even for one, because display names are worked out over the
    // whole list.
    const repos = db.getRepos()
    const repo = repos.find(({ id }) => id === repoId)
    if (!repo) return undefined
    const { id, customName, description, aliases, branchPrefix, syncMethod, syncPush, trusted } = repo
    // The name is there because `repo` comes from the same list that the names were made from.
    const displayName = repoDisplayNames(repos).get(id)!
    // A repository without a sync method reads as `rebase`. Passing `rebase` for it is therefore
    // reported as unchanged, although the patch is still written.
    const sync = { syncMethod: syncMethod ?? 'rebase', syncPush }
    return { id, displayName, customName, description, aliases, branchPrefix, ...sync, trusted }
  }
  return {
    read,
    // The first read keeps `updateRepo` from being called with an unknown id. The second works out
    // the display name anew, which a patch can change.
    update: (repoId: string, patch: RepoPatch) => read(repoId) && read(updateRepo(repoId, patch).id),
  }
}

export interface RepoPorts {
  db: Pick<AppDatabase, 'getRepos' | 'listRepoCommands'>
  places: Pick<PlacesPort, 'repoGet' | 'resolveLocation'>
  repoEditPort: ReturnType<typeof createRepoEditPort>
}

const repoArgument = z.string().describe('The repository: an id (repo:…) or a name from repo_list.')

export function createRepoTools({ db, places, repoEditPort }: RepoPorts): ToolFamily {
  function findByCommand(commandId: string | undefined): string {
    if (commandId === undefined) throw badArgument('Pass repo, an id or name from repo_list, or commandId.')
    const { raw } = parseToolId(commandId, 'command', 'commandId')
    // Two names are enough to tell none, one and several apart; further holders make no
    // difference.
    const [holder, other] = db.getRepos().filter((repo) => db.listRepoCommands(repo.id).some(({ id }) => id === raw))
    if (!holder) throw unknownId('command', raw, 'repo_get')
    if (!other) return holder.id
    // Picking the first holder could show the wrong repository's settings, so the caller has to
    // choose.
    throw new ToolError(`${typedId('command', raw)} is stored in more than one repository. Pass repo to say which.`)
  }

  // Turns the port's undefined into a refusal that points to `repo_list`, so both handlers can go
  // on with settings that exist.
  function requireSettings(repoId: string) {
    const settings = repoEditPort.read(repoId)
    if (!settings) throw unknownId('repo', repoId, 'repo_list')
    return settings
  }

  const get = defineTool({
    name: 'repo_get',
    description:
      "Reads a repository: its path, its settings, and its Run commands for terminal_run. Detail full adds each command's text.",
    readOnly: true,
    inputSchema: {
      repo: repoArgument.optional(),
      commandId: z.string().optional().describe('In place of repo: one of its Run commands (command:…).'),
      detail: detailArgument,
    },
    handler({ repo, commandId, detail }, { callerSessionId }) {
      // `repo` wins when both are passed. `commandId` then no longer picks the repository, but it
      // still brings the command texts into the answer.
      const repoId = repo === undefined ? findByCommand(commandId) : places.resolveLocation(repo, 'repo').id
      const { branchPrefix } = requireSettings(repoId)
      // Asking by `commandId` lists all commands of the repository with their text, not just the
      // one asked for. Flags that are off are left out.
      const commands = db.listRepoCommands(repoId).map(({ id, name, command, trigger, agentsStartWithoutAsking }) => ({
        id: typedId('command', id),
        name,
        ...((detail === 'full' || commandId !== undefined) && { command }),
        ...(trigger === 'copy-created' && { runsInNewWorktrees: true }),
        ...(agentsStartWithoutAsking && { agentsStartWithoutAsking }),
      }))
      return recordAnswer({ ...places.repoGet(callerSessionId, repoId), branchPrefix, commands })
    },
  })

  const update = defineTool({
    name: 'repo_update',
    description:
      "Changes how Orvane names and treats a repository, when the user asked for that. Trust and Run commands are the user's alone.",
    inputSchema: {
      repo: repoArgument,
      customName: z.string().max(200).optional().describe('The name shown for it. Empty goes back to its own.'),
      description: z.string().max(2000).optional().describe('What it is for. Empty clears it.'),
      aliases: z
        .array(z.string().max(200))
        .max(50)
        .optional()
        .describe('All further names that agents may call it by.'),
      branchPrefix: z
        .string()
        .max(maxBranchPrefixLength)
        .refine(isBranchPrefix, 'no branch can begin with it')
        .optional()
        .describe('What its new branches begin with.'),
      syncMethod: z.enum(['rebase', 'merge']).optional().describe('How its branches are brought up to date.'),
      syncPush: z.boolean().optional().describe('Whether an updated branch is pushed.'),
    },
    handler({ repo, customName, description, ...others }, { callerScope }) {
      const { id: repoId } = places.resolveLocation(repo, 'repo')
      const before = requireSettings(repoId)
      // Null means cleared, a missing key means untouched. A name of only spaces is trimmed to
      // nothing and becomes null, while an omitted `customName` adds no key and leaves the stored
      // name alone.
      const patch: RepoPatch = {
        ...others,
        ...(customName !== undefined && { customName: customName.trim() || null }),
        ...(description !== undefined && { description: description.trim() || null }),
      }
      const fields = Object.keys(patch) as (keyof RepoPatch)[]
      if (fields.length === 0) throw badArgument('Pass at least one field to change.')
      // Only the step from off to on is held back. Switching it off, or passing true where it is
      // already on, goes through, and so does any change from the `panel` scope.
      if (patch.syncPush && !before.syncPush && callerScope !== 'panel') {
        throw badArgument(
          "Only the user switches syncPush on, in the repository's settings. Ask them, or leave it out.",
        )
      }
      // If the repository can't be found any more, `before` stands in and the answer says
      // unchanged.
      const after = repoEditPort.update(repoId, patch) ?? before
      // Compared as JSON, so a new alias list with equal content is no change. Order counts: `a,
      // b` to `b, a` is reported.
      const changed = fields
        .filter((field) => JSON.stringify(before[field]) !== JSON.stringify(after[field]))
        .map((field) => [field, { from: before[field], to: after[field] }])
      // The name is taken after the patch, so a renamed repository answers with its new name.
      return recordAnswer({
        id: typedId('repo', repoId),
        name: after.displayName,
        ...(changed.length > 0 ? { changed: Object.fromEntries(changed) } : { unchanged: true }),
      })
    },
  })

  return { tools: [get, update], executors: [] }
}
