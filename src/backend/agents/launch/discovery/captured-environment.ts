import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { isVariableName, type EnvironmentDump } from './environment-dump.ts'

/** Names of variables that were set or removed. */
export interface EnvironmentChanges {
  added: string[]
  changed: string[]
  removed: string[]
}

/** The environment of the user's shell, folded into that of the back end. */
export interface CapturedEnvironment {
  apply(captured: Environment, options?: Partial<Pick<EnvironmentDump, 'unreadable' | 'noisy'>>): EnvironmentChanges
  /** The variables that the shell had last. */
  snapshot(): Readonly<Environment>
}

/**
 * Variables that describe the process which has them, so they are never taken over. `login-shell.ts` looks after the
 * search path.
 */
const neverImported =
  /^(_|PATH|PWD|OLDPWD|SHLVL|TERM|TERM_PROGRAM.*|TMUX(_PANE)?|ZELLIJ|COLUMNS|LINES|PS[1-4]|PROMPT_COMMAND|DISABLE_AUTO_UPDATE|NODE_OPTIONS|NODE_CHANNEL_FD|ORVANE_.*)$/
/** Variables of a desktop or a log-in. They are taken over once: a later shell may belong to another desktop. */
const importedOnce =
  /^(SSH_(AUTH_SOCK|AGENT_PID|CONNECTION|CLIENT|TTY)|DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|DBUS_SESSION_BUS_ADDRESS|XDG_(RUNTIME_DIR|SESSION_.*))$/
/**
 * Whether this is the SSH agent that macOS names to every program, also to those of a user who keeps the keys in
 * another one.
 */
const isSystemsAgent = (name: string, value: string) =>
  name === 'SSH_AUTH_SOCK' && value.includes('/com.apple.launchd.')

export function createCapturedEnvironment(processEnv: NodeJS.ProcessEnv = process.env): CapturedEnvironment {
  let known: Readonly<Environment> | undefined

  return {
    apply(captured, { unreadable = [], noisy = false } = {}) {
      const before = known
      const kept = unreadable.filter((name) => before && Object.hasOwn(before, name))
      const now: Environment = { ...captured, ...Object.fromEntries(kept.map((name) => [name, before![name]!])) }
      known = Object.freeze(now)

      const changes: EnvironmentChanges = { added: [], changed: [], removed: [] }
      for (const name of new Set([...Object.keys(before ?? {}), ...Object.keys(now)])) {
        if (unreadable.includes(name) || neverImported.test(name) || !isVariableName(name)) continue
        const value = Object.hasOwn(now, name) ? now[name] : undefined
        if (!before) {
          const own = processEnv[name]
          if (value === undefined || value === own || (own !== undefined && !isSystemsAgent(name, own))) continue
          processEnv[name] = value
          changes.added.push(name)
          continue
        }
        const valueBefore = Object.hasOwn(before, name) ? before[name] : undefined
        // Whoever set it to something else since then meant that.
        if (importedOnce.test(name) || value === valueBefore || processEnv[name] !== valueBefore) continue
        if (value !== undefined) {
          processEnv[name] = value
          changes[valueBefore === undefined ? 'added' : 'changed'].push(name)
        } else if (!noisy) {
          delete processEnv[name]
          changes.removed.push(name)
        }
      }
      return changes
    },
    snapshot: () => known ?? {},
  }
}
