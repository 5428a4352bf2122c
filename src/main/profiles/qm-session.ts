import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { runQm } from '#backend/agents/terminal/hooks/qm/qm-command.ts'
import { openDesktopQm } from '../qm/desktop-qm.ts'

/** The maker's tool keeps a sign-in for each of these labels. */
const sessionOf = (profileId: string) => `orvane-${profileId}`

/** Does nothing where the person has no such tool. */
export async function signOutQmSession(profileId: string, logger: ScopedLogger): Promise<void> {
  const { path } = openDesktopQm(logger)
  if (!path) return
  const args = ['auth', 'logout', `--session=${sessionOf(profileId)}`]
  const { ok, output } = await runQm({ path, alpha: false, env: {} }, args, { source: 'profile-delete' }, logger)
  if (!ok) throw new Error(output.stderr.trim() || output.message)
}
