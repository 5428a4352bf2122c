/*
 * Keeps a lock file on a host so that one desktop at a time updates its server. The prelude
 * defines the shell functions, and the script of one operation follows it and calls them. The
 * script prints `KEY=VALUE` lines, which are parsed into a response that the client turns into its
 * answers. The file's lines hold owner, host and start time, while its modification time gives its
 * age; a holder has to refresh it before it counts as stale.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import type { OnProgress } from './staged-command.ts'
import type { ConnectionResolver, UpdateLockClaim, UpdateLockOp } from '../connection-resolver.ts'
import type { ConnectCredentials } from '../ssh/askpass/credentials.ts'
import { ageFunction, breakStaleFunction, updateLockStaleSeconds } from './posix/lock-fragments.ts'
import { stageMarker } from './stage-markers.ts'

/**
 * The parser accepts only these words, so a state that a script prints must stand here.
 */
const updateLockStates = ['none', 'held', 'acquired', 'refreshed', 'lost', 'released', 'not-owner'] as const
export type UpdateLockState = (typeof updateLockStates)[number]

/** The desktop that is updating a host's server. */
export interface UpdateLockHolder {
  owner: string
  host: string
  startedAt: string
  ageSeconds: number
}

export interface UpdateLockResponse {
  state: UpdateLockState
  /** Present only while somebody else holds the lock. */
  holder: UpdateLockHolder | undefined
  /** Whether the operation had to wait for another holder. */
  waited: boolean
}

/** The keys in the output of the lock's scripts, which print one `KEY=VALUE` a line. */
export const updateLockKeys = {
  state: 'LOCK_STATE',
  waited: 'LOCK_WAITED',
  owner: 'LOCK_OWNER',
  host: 'LOCK_HOST',
  started: 'LOCK_STARTED',
  age: 'LOCK_AGE',
} as const

/** Checks the name of a lock's owner: scripts compare it as one word, in a file of a few lines. */
export function checkOwnerToken(owner: string): string {
  // The token can't be empty, so it never equals the empty text that `lock_owner` gives for a
  // missing file. Nor can it hold a line break, which would push host and start time off the lines
  // where `sed` looks for them.
  if (/^[\w.:-]{1,200}$/.test(owner)) return owner
  throw new Error('An update lock is owned by a word of letters, digits and "._:-".')
}

/**
 * The order is that of the lines in the lock file. Control characters in the free texts become
 * spaces, so a host named "Ada", line break, "desk" still takes one line: "Ada desk".
 */
export const claimLines = ({ owner, host, startedAt }: UpdateLockClaim): string[] => [
  checkOwnerToken(owner),
  ...[host, startedAt].map((line) => line.replace(/\p{Cc}/gu, ' ')),
]

export interface LockWaitOptions {
  /** The name under which the caller itself holds the lock. */
  ownOwner?: string | undefined
  /**
   * Stands in the script unquoted, as a command with its arguments, and runs between two looks at
   * a held lock.
   */
  sleepCommand?: string | undefined
}

const say = (state: UpdateLockState) => `echo ${updateLockKeys.state}=${state}`

/** Shell functions that the lock's operations and the probe use. `lockFile` is a quoted word for the shell. */
export const buildUpdateLockPrelude = (
  lockFile: string,
  { ownOwner = '', sleepCommand = 'sleep 5' }: LockWaitOptions = {},
): string => `
update_lock=${lockFile}
own_owner=${shellQuote(ownOwner && checkOwnerToken(ownOwner))}
lock_waited=0
${ageFunction}
is_stale() {
  lock_held=$(lock_age "$1")
  [ -n "$lock_held" ] && [ "$lock_held" -gt ${updateLockStaleSeconds} ]
}
${breakStaleFunction}
lock_owner() { head -n 1 "$update_lock" 2>/dev/null || :; }
wait_update_lock() {
  while [ -f "$update_lock" ]; do
    if [ -n "$own_owner" ] && [ "$(lock_owner)" = "$own_owner" ]; then return 0; fi
    break_stale "$update_lock"
    [ -f "$update_lock" ] || return 0
    lock_held=$(lock_age "$update_lock")
    # It can't be told, or removed.
    [ -n "$lock_held" ] || return 0
    if [ "$lock_held" -gt ${updateLockStaleSeconds} ]; then return 0; fi
    lock_waited=1
    echo '${stageMarker('waiting-lock')}'
    ${sleepCommand}
  done
}
report_update_lock() {
  lock_held=
  if [ -f "$update_lock" ]; then lock_held=$(lock_age "$update_lock"); fi
  if [ -z "$lock_held" ]; then ${say('none')}; return 0; fi
  ${say('held')}
  echo "${updateLockKeys.owner}=$(lock_owner)"
  echo "${updateLockKeys.host}=$(sed -n 2p "$update_lock" 2>/dev/null)"
  echo "${updateLockKeys.started}=$(sed -n 3p "$update_lock" 2>/dev/null)"
  echo "${updateLockKeys.age}=$lock_held"
}
`

/** The script of one lock operation; the prelude must stand before it. */
export function buildUpdateLockOp(op: UpdateLockOp): string {
  if (op.kind === 'acquire') return acquire(op)
  // The comparison is exact, so "ADA" does not own the lock of "ada". For a refresh, `touch -c`
  // renews the age without creating an empty lock if the file vanished after this check.
  const isOwner = `[ "$(lock_owner)" = ${shellQuote(checkOwnerToken(op.owner))} ]`
  return op.kind === 'refresh'
    ? `
if ${isOwner}; then
  touch -c "$update_lock" || exit 1
  ${say('refreshed')}
else ${say('lost')}; fi
`
    : `
if ${isOwner}; then
  rm -f "$update_lock"
  ${say('released')}
else ${say('not-owner')}; fi
`
}

/**
 * The claim is written in full to a file of its own, named after the shell's process id, and then
 * hard-linked to the lock's name. `ln` fails if that name exists, so one claim wins and nobody
 * reads a half-written lock. Without `wait`, a failed link reports the holder and ends. With it,
 * the loop tries again, but gives up if no lock file is there or on the fifth failed link;
 * otherwise a stale lock that can't be removed would keep it spinning without a sleep.
 */
const acquire = ({ claim, wait }: { claim: UpdateLockClaim; wait: boolean }) => `
mkdir -p "\${update_lock%/*}"
lock_claim="$update_lock.$$"
if ! printf '%s\\n' ${claimLines(claim).map(shellQuote).join(' ')} >"$lock_claim"; then
  rm -f "$lock_claim"
  echo 'ERROR: could not write the update lock' >&2
  exit 1
fi
lock_races=0
while :; do
  ${wait ? 'wait_update_lock' : 'break_stale "$update_lock"'}
  # The claim's age would count as the lock's.
  touch "$lock_claim" 2>/dev/null || :
  if ln "$lock_claim" "$update_lock" 2>/dev/null; then
    rm -f "$lock_claim"
    ${say('acquired')}
    echo "${updateLockKeys.waited}=$lock_waited"
    exit 0
  fi
  ${
    wait
      ? `lock_races=$((lock_races + 1))
  if [ ! -f "$update_lock" ] || [ "$lock_races" -ge 5 ]; then
    rm -f "$lock_claim"
    echo 'ERROR: could not create the update lock' >&2
    exit 1
  fi`
      : `rm -f "$lock_claim"
  report_update_lock
  exit 0`
  }
done
`

/**
 * With the default options, a waiting acquire sleeps 5 seconds between looks and treats no lock as
 * its own. `lockFile` must already be quoted.
 */
export const buildUpdateLockScript = (lockFile: string, op: UpdateLockOp): string =>
  buildUpdateLockPrelude(lockFile) + buildUpdateLockOp(op)

export function parseUpdateLockResponse(text: string): UpdateLockResponse {
  const values = new Map<string, string>()
  for (const line of text.split(/\r\n|\r|\n/)) {
    // Only the first "=" separates, so `LOCK_HOST=a=b` gives the host "a=b". Lines without one are
    // skipped, and a repeated key keeps its last value.
    const at = line.indexOf('=')
    if (at >= 0) values.set(line.slice(0, at).trim(), line.slice(at + 1).trim())
  }
  const valueOf = (key: keyof typeof updateLockKeys) => values.get(updateLockKeys[key]) ?? ''
  const state = updateLockStates.find((each) => each === valueOf('state'))
  if (!state) throw new Error('Unreadable update lock response')
  // A missing, unreadable or negative age ends up as 0 in the holder.
  const age = Number(valueOf('age') || Number.NaN)
  return {
    state,
    holder:
      state === 'held'
        ? {
            owner: valueOf('owner'),
            host: valueOf('host'),
            startedAt: valueOf('started'),
            ageSeconds: Number.isFinite(age) && age >= 0 ? age : 0,
          }
        : undefined,
    waited: valueOf('waited') === '1',
  }
}

export interface LockRunOptions {
  signal?: AbortSignal
  onProgress?: OnProgress
}

export interface UpdateLockClient {
  /** Tries once to take the lock, without waiting. */
  tryAcquire(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    claim: UpdateLockClaim,
    signal?: AbortSignal,
  ): Promise<{ acquired: true } | { acquired: false; holder: UpdateLockHolder | undefined }>
  /**
   * Waits while somebody else holds a lock that is not stale, and rejects if the script ends in
   * any state but `acquired`.
   */
  acquire(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    claim: UpdateLockClaim,
    options?: LockRunOptions,
  ): Promise<{ waited: boolean }>
  /** Renews the lock. False when it was broken or taken over meanwhile. */
  refresh(config: ConnectionConfig, credentials: ConnectCredentials, owner: string): Promise<boolean>
  release(config: ConnectionConfig, credentials: ConnectCredentials, owner: string, signal?: AbortSignal): Promise<void>
}

/** The lock that keeps two desktops from updating one host at once. `run` answers what the lock's script printed. */
export function createUpdateLockClient(run: ConnectionResolver['runUpdateLockOp']): UpdateLockClient {
  // Rejects when `run` does, and also when the output names no known state.
  const ask = async (
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    op: UpdateLockOp,
    options: LockRunOptions = {},
  ) => parseUpdateLockResponse(await run(config, credentials, op, options))

  return {
    async tryAcquire(config, credentials, claim, signal) {
      const op = { kind: 'acquire', claim, wait: false } as const
      const { state, holder } = await ask(config, credentials, op, signal && { signal })
      // The holder is undefined if the lock disappeared between the failed link and the report,
      // which then prints `none`.
      return state === 'acquired' ? { acquired: true } : { acquired: false, holder }
    },
    async acquire(config, credentials, claim, options) {
      const { state, waited } = await ask(config, credentials, { kind: 'acquire', claim, wait: true }, options)
      if (state !== 'acquired') throw new Error(`Update lock acquire ended ${state}`)
      return { waited }
    },
    async refresh(config, credentials, owner) {
      return (await ask(config, credentials, { kind: 'refresh', owner })).state === 'refreshed'
    },
    async release(config, credentials, owner, signal) {
      // The state is ignored: a lock that is gone or belongs to somebody else is left as it is,
      // without an error.
      await ask(config, credentials, { kind: 'release', owner }, signal && { signal })
    },
  }
}
