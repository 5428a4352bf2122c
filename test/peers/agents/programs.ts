/*
 * Describes each agent program as data: the package to run, the paths at which the scripted model
 * answers it, and what points it at that model. The model's address goes into `setUp`, which gives
 * back environment variables and home files for the server that starts the agent. What a program
 * then requests must match a key of its `dialects` exactly, since the model answers other paths
 * with a 404. Model and provider names are made up, but have to agree within one set-up.
 */
import { auggieService } from './auggie-service.ts'
import { completionsDialect } from './completions.ts'
import type { PinnedProgram } from './install.ts'
import { messagesDialect, type Dialect } from './model.ts'
import { responsesDialect } from './responses.ts'

export interface AgentProgram extends PinnedProgram {
  /**
   * Goes to the server in ORVANE_AGENTS, and the key of the setting for the program's path is made
   * from it.
   */
  id: string
  /** What its model service answers, by path. */
  dialects: Record<string, Dialect>
  /** Points it at the model's address. `files` are by path in the home. */
  setUp(address: string): { env: Record<string, string>; files?: Record<string, string> }
}

/**
 * Shared by the programs whose base address ends in `/v1`: they add `/chat/completions` to it,
 * which gives this key.
 */
const completions = { '/v1/chat/completions': completionsDialect }

export const claudeCode: AgentProgram = {
  id: 'claude-code',
  packageName: '@anthropic-ai/claude-code',
  version: '2.1.358',
  command: 'claude',
  dialects: { '/v1/messages': messagesDialect },
  // The address goes in without `/v1`, as the client adds `/v1/messages` itself. BROWSER names the
  // command `true`, which ends at once and opens no page.
  setUp: (address) => ({
    env: {
      ANTHROPIC_BASE_URL: address,
      ANTHROPIC_AUTH_TOKEN: 'made-up',
      BROWSER: 'true',
      // So that each request lists all tools.
      ENABLE_TOOL_SEARCH: 'false',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    },
  }),
}

/**
 * `model_provider` picks the table `model_providers.scripted` by the last part of its name.
 * `env_key` holds the name of a variable, not a key, so SCRIPTED_KEY must also be set in the
 * environment that `setUp` returns.
 */
export const codexConfig = (address: string) => `model = "scripted"
model_provider = "scripted"
check_for_update_on_startup = false
mcp_oauth_credentials_store = "file"

[model_providers.scripted]
name = "Scripted"
base_url = "${address}/v1"
wire_api = "responses"
env_key = "SCRIPTED_KEY"`

export const codex: AgentProgram = {
  id: 'codex',
  packageName: '@openai/codex',
  version: '0.177.4',
  command: 'codex',
  dialects: { '/v1/responses': responsesDialect },
  setUp: (address) => ({
    env: { SCRIPTED_KEY: 'made-up', BROWSER: 'true' },
    files: { '.codex/config.toml': codexConfig(address) },
  }),
}

export const copilot: AgentProgram = {
  id: 'copilot',
  packageName: '@github/copilot',
  version: '1.0.102',
  command: 'copilot',
  dialects: completions,
  setUp: (address) => ({
    env: { COPILOT_PROVIDER_BASE_URL: `${address}/v1`, COPILOT_MODEL: 'scripted', COPILOT_OFFLINE: 'true' },
  }),
}

export const openCode: AgentProgram = {
  id: 'opencode',
  packageName: 'opencode-ai',
  version: '1.19.5',
  command: 'opencode',
  dialects: completions,
  // Reads `this.version`, so it has to be called on the object; taken off it as a bare function,
  // it would fail.
  setUp(address) {
    const models = { scripted: { tool_call: true, limit: { context: 100_000, output: 4000 } } }
    const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: `${address}/v1`, apiKey: 'made-up' }, models }
    // `local/scripted` is the provider's key, a slash and the key in `models`; renaming either one
    // breaks the choice of the model.
    const config = { model: 'local/scripted', permission: { edit: 'ask' }, provider: { local } }
    const offline = {
      OPENCODE_DISABLE_MODELS_FETCH: '1',
      OPENCODE_DISABLE_AUTOUPDATE: '1',
    }
    // As if it had installed its package for plugins before.
    const dependencies = { '@opencode-ai/plugin': this.version }
    // Manifest and lock file name the same plugin version, which follows the pinned one when that
    // changes.
    const files = {
      '.config/opencode/package.json': JSON.stringify({ dependencies }),
      '.config/opencode/package-lock.json': JSON.stringify({ packages: { '': { dependencies } } }),
      '.config/opencode/node_modules/@opencode-ai/plugin/package.json': '{}',
    }
    return { env: { ...offline, OPENCODE_CONFIG_CONTENT: JSON.stringify(config) }, files }
  },
}

export const pi: AgentProgram = {
  id: 'pi',
  packageName: '@earendil-works/pi-coding-agent',
  version: '1.11.0',
  command: 'pi',
  dialects: completions,
  setUp(address) {
    const local = {
      baseUrl: `${address}/v1`,
      api: 'openai-completions',
      apiKey: 'made-up',
      models: [{ id: 'scripted' }],
    }
    // The defaults in the second file refer to the first: `local` is a key of its `providers`, and
    // `scripted` an id in that provider's `models`.
    const files = {
      '.pi/agent/models.json': JSON.stringify({ providers: { local } }),
      '.pi/agent/settings.json': JSON.stringify({ defaultProvider: 'local', defaultModel: 'scripted' }),
    }
    return { env: { PI_OFFLINE: '1', npm_config_offline: 'true' }, files }
  },
}

export const grok: AgentProgram = {
  id: 'grok',
  packageName: '@xai-official/grok',
  version: '1.0.41',
  command: 'grok',
  dialects: completions,
  setUp(address) {
    const model = `[model.local]\nmodel = "scripted"\nbase_url = "${address}/v1"\napi_key = "made-up"\ncontext_window = 100000\n`
    // `default` has to stand before the `[model.local]` table is appended, because a TOML key
    // belongs to the last table header above it.
    const files = { '.grok/config.toml': `[models]\ndefault = "local"\n${model}` }
    return { env: { XAI_API_KEY: 'made-up', GROK_DISABLE_AUTOUPDATER: '1' }, files }
  },
}

export const auggie: AgentProgram = {
  id: 'auggie',
  packageName: '@augmentcode/auggie',
  version: '0.36.0',
  command: 'auggie',
  dialects: auggieService('hello.txt'),
  setUp(address) {
    // The sign-in travels as one JSON string in a single variable. Its URL is the address with a
    // closing slash and no `/v1`.
    const session = { accessToken: 'made-up', tenantURL: `${address}/`, scopes: ['read', 'write'] }
    const env = { AUGMENT_SESSION_AUTH: JSON.stringify(session), AUGMENT_DISABLE_AUTO_UPDATE: '1' }
    return { env }
  },
}
