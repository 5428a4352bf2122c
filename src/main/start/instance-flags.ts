/*
 * Turns environment variables and the checkout folder into the flags of this instance, asking git
 * for details only when there is both a label and a checkout.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { InstanceFlags } from '#contract/desktop-channels/host-bridge.ts'
import { readCheckoutFolder } from '#platform/updater/release.ts'

/** `ORVANE_DEV_INSTANCE=LABEL` makes a development instance, `ORVANE_E2E=1` an automated run. */
export async function readInstanceFlags(
  env: NodeJS.ProcessEnv,
  checkout = readCheckoutFolder(),
): Promise<InstanceFlags> {
  const label = env.ORVANE_DEV_INSTANCE
  return {
    fromCheckout: checkout !== null,
    e2e: env.ORVANE_E2E === '1',
    ...(label && { devInstance: { label, ...(checkout && (await readCheckout(checkout))) } }),
  }
}

async function readCheckout(cwd: string): Promise<{ worktree?: string; commit?: string; branch?: string }> {
  try {
    // Git prints one line for each answer, in the order of the arguments: folder, full commit,
    // branch name. A detached checkout has no branch and prints `HEAD` instead, which is why that
    // word is left out below.
    const args = ['rev-parse', '--show-toplevel', 'HEAD', '--abbrev-ref', 'HEAD']
    const [worktree, commit, branch] = (await promisify(execFile)('git', args, { cwd })).stdout.split('\n')
    return { worktree, commit, ...(branch !== 'HEAD' && { branch }) }
  } catch {
    // Without git, or without a commit, the label alone names the instance.
    return {}
  }
}
