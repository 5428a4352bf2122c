import { recordOf } from '#common/json/read.ts'
import { compareVersions } from '#common/text/version-order.ts'
import type { AgentAdapter } from '../agent-adapter.ts'
import { readBoxedLine } from '../shared/key-focus.ts'
import { formatTomlString } from '../shared/toml/values.ts'
import { isFolderTrusted, markFolderTrusted } from './config/folder-trust.ts'
import { carryHookTrust, type HookTrust } from './config/hook-trust.ts'
import { overrideArgs } from './config/overrides.ts'
import { terminalModeArgs } from './modes.ts'

const effortOptionId = 'reasoning_effort'
const tokenVariable = 'ORVANE_MCP_TOKEN'
/** The oldest version that was seen to take `--no-daemon`. */
const firstWithDaemon = '0.177.0'

export const terminalMembers = {
  terminalCommand: 'codex',
  // In the shared background server, a turn would outlive its terminal, and hooks would lack its environment.
  terminalArgs: ['--no-daemon'],
  terminalVersionGate: (version) =>
    version !== null && compareVersions(version, firstWithDaemon) < 0 ? { terminalArgs: [] } : {},
  terminalModeArgs,
  terminalModelArgs: (modelId) => [`--model=${modelId}`],
  terminalConfigArgs: (optionId, value) =>
    optionId === effortOptionId && value !== 'default'
      ? overrideArgs('model_reasoning_effort', formatTomlString(String(value)))
      : [],
  terminalConfigOptionIds: [effortOptionId],
  terminalLaunchModelOptionId: 'model',
  terminalResumeArgs: (id) => ['resume', id],
  terminalInteractiveResumeArgs: () => ['resume'],
  terminalForkArgs: (id) => ['fork', id],
  terminalAddDirArgs: (folders) => folders.flatMap((folder) => ['--add-dir', folder]),
  terminalSettingsArgs: ({ settings, env }) =>
    carryHookTrust(env, 'terminal', recordOf(settings)?.hookTrust as HookTrust | undefined)?.args ?? [],
  terminalWorkspaceMcp: {
    route: 'args',
    launch: ({ name, url, token }) => ({
      args: overrideArgs(
        `mcp_servers.${name}`,
        `{url=${formatTomlString(url)},bearer_token_env_var="${tokenVariable}"}`,
      ),
      env: { [tokenVariable]: token },
    }),
  },
  // Codex attaches an image whose path is a paste of its own, and reads no file that a prompt names.
  terminalAttachmentPaste: (files) =>
    files.every(({ mimeType, path }) => mimeType.startsWith('image/') && !/["\p{Cc}]/u.test(path))
      ? files.map(({ path }) => `"${path}"`)
      : undefined,
  terminalKeyFocus: readBoxedLine({
    line: /^[›!]/,
    dialog: /\b(enter|esc) (to )?(confirm|continue|select|submit|save|cancel|close|back|go back|command center)\b/i,
  }),
  terminalReadyBy: 'status',
  terminalWakeRoutes: ['typed'],
  terminalFolderTrusted: isFolderTrusted,
  markFolderTrusted,
} satisfies Partial<AgentAdapter>
