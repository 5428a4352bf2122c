import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ResumeSource } from '#common/session/record.ts'
import { LaunchRuntimeUnsupportedError } from '#backend/agents/launch/launch-errors.ts'
import type { LaunchToPrepare, PreparedLaunch } from '../members/acp-launch.ts'
import { assertResumable } from './history/locate.ts'
import { effortArgs, requestedEffort } from './models.ts'
import { classifyVersion, dataFolderOf } from './program.ts'

export async function prepareLaunch(launch: LaunchToPrepare): Promise<PreparedLaunch> {
  const { resumeHandle: sessionId, overrides, cwd, strategy } = launch
  const versionClass = classifyVersion(launch.cliVersion)
  const [isUnknown, isCurrent] = [versionClass === 'unknown', versionClass === '1.2.1']
  if (sessionId && isUnknown) {
    throw new LaunchRuntimeUnsupportedError(
      'Cannot continue this Auggie conversation because the selected executable version is unverified. Select Auggie 0.37.0 or 1.2.1 and retry; the original history has been preserved.',
    )
  }
  const [modelId, effort] = [overrides.modelId, requestedEffort(overrides)]
  if (isUnknown && modelId)
    throw new Error('Cannot apply the Auggie model: the selected executable version is unverified.')
  if (isUnknown && effort)
    throw new Error('Cannot apply Auggie reasoning effort: the selected executable version is unverified.')

  const root = dataFolderOf(launch.env)
  if (sessionId) await assertResumable(root, sessionId, { cwd, source: launch.resumeSource }, versionClass)
  const fresh: ResumeSource = { version: 1, store: root, family: isCurrent ? 'v2' : 'legacy' }
  const resumeSource = launch.resumeSource ?? (sessionId || isUnknown ? undefined : fresh)
  const filePath = resumeSource?.version === 2 ? resumeSource.filePath : null
  const isChat = strategy === 'acp'
  const variables = {
    ORVANE_AUGGIE_HISTORY_SELECTION_SECRET:
      sessionId && isCurrent && JSON.stringify({ sessionId, cwd, root, filePath }),
    ORVANE_AUGGIE_REQUIRE_EXPLICIT_EFFORT: isCurrent && effort && '1',
    AUGMENT_DISABLE_AUTO_UPDATE: isChat && '1',
    ORVANE_AUGGIE_LAUNCH_SELECTION_SECRET:
      isChat && isCurrent && modelId && effort && JSON.stringify({ modelId, effort }),
    ORVANE_AUGGIE_REQUIRE_SAFE_CONTINUATION: sessionId && isCurrent && '1',
  }
  return withoutUndefined({
    resumeSource,
    env: Object.fromEntries(Object.entries(variables).flatMap(([name, value]) => (value ? [[name, value]] : []))),
    config: {
      acpUniformModelOptions: isCurrent,
      // The older family switches its model over the protocol.
      acpLaunchConfigArgs: (picked: typeof overrides) => [
        ...(isCurrent && picked.modelId ? ['--model', picked.modelId] : []),
        ...(isUnknown ? [] : effortArgs(requestedEffort(picked))),
      ],
    },
  })
}
