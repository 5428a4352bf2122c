import { userInfo } from 'node:os'

/** The shell that the system starts for this user. Windows has none. */
export function findUserShell(env: NodeJS.ProcessEnv): string {
  try {
    return userInfo().shell || env.SHELL || '/bin/sh'
  } catch {
    // The user has no entry among the system's users, as in some containers.
    return env.SHELL || '/bin/sh'
  }
}
