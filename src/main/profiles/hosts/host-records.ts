import { parseJson, recordOf } from '#common/json/read.ts'
import { serverKey, type ConnectionConfig } from '#common/remote/connection-config.ts'
import { parseHostTarget } from '#common/remote/host-target.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import { parseProfileName } from '../profile-names.ts'
import type { Profiles } from '../profiles.ts'
import { parseServerProfile, type ServerProfile, type ServerProfileRecord } from '../state/profiles-state.ts'
import { serverOf } from '../state/snapshot.ts'
import { mergeHostProfileRecord } from './merge-host-record.ts'
import { remoteDirNameForServer } from './server-folders.ts'

export interface HostRecordsOptions {
  profiles: Pick<Profiles, 'current' | 'snapshot' | 'update'>
  defaultName: () => string
  /** Runs a script in the machine's `sh` and answers what that wrote. */
  runScript: (config: ConnectionConfig, script: string) => Promise<string>
  now?: () => number
}

/** Lies in the folder of a profile's server, for the person's other computers. */
const recordFile = 'profile.json'
const folderOf = (serverId: string) => `"$HOME"/${shellQuote(remoteDirNameForServer(serverId))}`

const listScript = `cd ${folderOf('')} 2>/dev/null || exit 0
for id in *; do
  [ -d "$id" ] || continue
  printf '%s ' "$id"
  head -c 4000 "$id/${recordFile}" 2>/dev/null | tr -d '\\r\\n'
  echo
done`

const buildWriteScript = (serverId: string, record: ServerProfileRecord) => `umask 077
cd ${folderOf(serverId)} 2>/dev/null || exit 0
printf %s ${shellQuote(JSON.stringify(record))} >${recordFile}.new && mv -f ${recordFile}.new ${recordFile}`

/**
 * Notes which profiles have a server on a machine, so that this computer can offer them, and leaves this profile's name
 * and colour there. Of a profile that two computers share, the later name counts.
 */
export function createHostRecords({ profiles, defaultName, runScript, now = Date.now }: HostRecordsOptions) {
  return async function exchange(config: ConnectionConfig): Promise<void> {
    const [key, target] = [serverKey(config), parseHostTarget(config)]
    if (!key || !target) return
    const seenAt = now()
    const listed = readListing(await runScript(config, listScript), seenAt)
    const { current } = profiles
    // Most people have one profile, and nothing to note.
    if (listed.length === 0 && profiles.snapshot().hostProfiles.length === 0) return

    const machine = config.name || (target.type === 'wsl' ? target.wslDistro : target.sshHost)
    const written = await profiles.update((state) => {
      const own = state.profiles.find(({ id }) => id === current)
      const record = own && findRecord(listed, serverOf(own))
      const { entry } = mergeHostProfileRecord(state, record ? { localId: own.id, record } : null, defaultName())
      const others = state.hostProfiles.filter((host) => host.key !== key)
      return {
        ...state,
        profiles: entry ? state.profiles.map((each) => (each.id === entry.id ? entry : each)) : state.profiles,
        hostProfiles: listed.length > 0 ? [...others, { key, target, machine, seenAt, profiles: listed }] : others,
      }
    })
    const own = written.profiles.find(({ id }) => id === current)
    if (!own) return
    const { name, color, createdAt, updatedAt = createdAt } = own
    const there = findRecord(listed, serverOf(own))
    // A newer name that another profile has here stays there.
    const look = there && there.updatedAt > updatedAt ? there : { name, color, updatedAt }
    await runScript(config, buildWriteScript(serverOf(own), { ...look, lastConnectedAt: seenAt }))
  }
}

const findRecord = (listed: readonly ServerProfile[], serverId: string) =>
  listed.find(({ id }) => id === serverId)?.record ?? undefined

/** A clock that is ahead would keep every later name out. */
function readListing(output: string, now: number): ServerProfile[] {
  return output.split('\n').flatMap((line) => {
    const end = line.indexOf(' ')
    if (end === -1) return []
    const id = line.slice(0, end)
    const told = recordOf(parseJson(line.slice(end + 1)))
    const name = parseProfileName(told?.name)
    const profile = parseServerProfile({ id, record: name === undefined ? null : { ...told, name } })
    if (!profile?.record) return profile ?? []
    const { updatedAt, ...rest } = profile.record
    return { id, record: { ...rest, updatedAt: Math.min(updatedAt, now) } }
  })
}
