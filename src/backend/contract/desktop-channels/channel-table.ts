import { isOffered, requestMethods } from '#contract/requests/calls.ts'

export interface DesktopChannelSpec {
  /** `local-only` channels are only for windows that show a page of this computer's own back end. */
  access: 'open' | 'local-only'
  /** Set when the page stands still until the answer is there. */
  sync?: true
  /** What a page of another computer gets from a local-only channel instead of a refusal. */
  fallback?: unknown
}

export type DesktopChannelTable = Readonly<Record<string, DesktopChannelSpec>>

/** The desktop's own services for its pages. Whoever offers a further one adds its line. */
const nativeChannels = {
  'terminal:open': { access: 'local-only' },
  'backend:caller-id': { access: 'local-only' },

  'protocol:declare-deep-links': { access: 'open' },
  'protocol:open-link': { access: 'open' },
  'protocol:open-on-this-computer': { access: 'open' },
  'protocol:open-in-window-showing-task': { access: 'open' },

  'native:window:close': { access: 'open' },
  'native:window:popup-app-menu': { access: 'open' },
  'native:window:choose-app-menu-item': { access: 'open' },
  'native:window:open-local': { access: 'local-only' },
  'native:window:list': { access: 'local-only', fallback: [] },
  'native:window:focus': { access: 'open' },
  'native:launcher:open-task': { access: 'local-only' },
  'native:launcher:close': { access: 'local-only' },
  'native:launcher:consume-pending': { access: 'local-only' },
  'native:app-commands:offers-quit-and-end-sessions': { access: 'local-only', fallback: false },
  'native:dialog:open-directory': { access: 'open' },
  'native:dialog:open-file': { access: 'open' },
  // The page of another machine could look at any time, and not only when the person pastes.
  'native:clipboard:read-file-selection': { access: 'local-only', fallback: undefined },
  'native:clipboard:read-files': { access: 'local-only', fallback: undefined },
  'native:clipboard:read-file-paths': { access: 'local-only', fallback: [] },
  'native:local:read-file': { access: 'open' },
  'native:files:save-file': { access: 'open' },
  'native:files:save-begin': { access: 'open' },
  'native:files:save-chunk': { access: 'open' },
  'native:files:save-end': { access: 'open' },
  'native:preferences:get-all': { access: 'open' },
  'native:preferences:set': { access: 'open' },
  'native:preferences:clear': { access: 'open' },
  'native:onboarding:get-settings': { access: 'open' },
  'native:onboarding:set-setting': { access: 'open' },
  'native:logs:show-local': { access: 'open' },
  'native:logs:save-bundle': { access: 'open' },
  'native:notifications:show': { access: 'open' },
  'native:notifications:withdraw': { access: 'open' },

  'native:themes:list': { access: 'open' },
  'native:themes:rescan': { access: 'open' },
  'native:themes:open-folder': { access: 'open' },
  'native:themes:trash': { access: 'open' },
  'native:themes:capabilities': { access: 'open' },
  'native:themes:gallery': { access: 'open' },
  'native:themes:install-gallery': { access: 'open' },
  'native:themes:install-from-host': { access: 'open' },
  'native:themes:read': { access: 'open' },
  'native:themes:host-owned': { access: 'open' },
  'native:themes:adopt-for-host': { access: 'open' },

  'orvane:profiles:state': { access: 'open' },
  'orvane:profiles:open': { access: 'open' },
  'orvane:profiles:create': { access: 'open' },
  'orvane:profiles:update': { access: 'open' },
  'orvane:profiles:reorder': { access: 'open' },
  'orvane:profiles:delete': { access: 'open' },
  'orvane:profiles:open-host-profile': { access: 'open' },
  'orvane:profiles:local-accounts': { access: 'open' },
  'orvane:profiles:host-choice': { access: 'open' },
  'orvane:profiles:use-host-profile': { access: 'open' },
  'orvane:profiles:retry-server-cleanup': { access: 'open' },
  'orvane:profiles:forget-server-cleanup': { access: 'open' },
  'orvane:profiles:remove-from-host': { access: 'open' },

  // The page of another machine could make the desktop connect anywhere: it names other machines by id alone, and for its
  // own one the handlers take the connection of its window, whatever it sends.
  'native:remote:get-saved': { access: 'local-only', fallback: [] },
  'native:remote:list-targets': { access: 'local-only', fallback: [] },
  'native:remote:save': { access: 'local-only' },
  'native:remote:save-with-host-key': { access: 'local-only' },
  'native:remote:remove': { access: 'local-only' },
  'native:remote:remove-with-cleanup': { access: 'local-only' },
  'native:remote:preview-authorized-keys-cleanup': { access: 'local-only' },
  'native:remote:probe-daemon-usage': { access: 'local-only' },
  'native:remote:detect-ssh-toolchain': { access: 'local-only' },
  'native:remote:list-local-ssh-keys': { access: 'local-only' },
  'native:remote:get-host-fingerprint': { access: 'local-only' },
  'native:remote:write-known-hosts': { access: 'local-only' },
  'native:remote:test-ssh-connection': { access: 'local-only' },
  'native:remote:install-ssh-key-with-password': { access: 'local-only' },
  'native:remote:rollback-ssh-key-install': { access: 'local-only' },
  'native:remote:prune-stale-identities': { access: 'local-only' },
  'native:remote:open-target-window': { access: 'local-only' },
  'native:remote:open-target-here': { access: 'local-only' },
  'native:remote:list-switch-targets': { access: 'open' },
  'native:remote:connect-saved-here': { access: 'open' },
  'native:remote:connect-saved-window': { access: 'open' },
  'native:remote:disconnect': { access: 'open' },
  'native:remote:cancel-connect': { access: 'open' },
  'native:remote:get-state': { access: 'open' },
  'native:remote:get-connect-progress': { access: 'open' },
  'native:remote:host-live-status': { access: 'open' },
  'native:remote:set-own-display': { access: 'open' },
  'native:remote:open-task-window': { access: 'open' },
  'native:remote:update-server': { access: 'open' },
  'native:remote:restart-server': { access: 'open' },
  'native:remote:stop-own-server': { access: 'open' },
  'native:remote:get-restart-cost': { access: 'open' },
  'native:remote:reload-own-document': { access: 'open' },
  'native:remote:import-codex-login': { access: 'open' },
  'native:remote:open-port-forward': { access: 'open' },
  'native:remote:close-port-forward': { access: 'open' },
  'native:remote:list-port-forwards': { access: 'open' },
  'native:remote:ack-ssh-prompt': { access: 'open' },
  'native:remote:answer-ssh-prompt': { access: 'open' },
  'native:remote:ack-account-choice': { access: 'open' },
  'native:remote:answer-account-choice': { access: 'open' },

  // Each acts on the files of the window's own machine.
  'native:shell:capabilities': { access: 'open' },
  'native:shell:installed-editors': { access: 'open' },
  'native:shell:open-in-editor': { access: 'open' },
  'native:shell:open-in-terminal': { access: 'open' },
  'native:shell:reveal': { access: 'open' },

  'native:updater:status': { access: 'open' },
  'native:updater:check': { access: 'open' },
  'native:updater:install': { access: 'open' },

  'native:microphone:status': { access: 'open' },
  'native:microphone:open-settings': { access: 'open' },

  'native:voice-runtime:ensure-vad': { access: 'open' },
  'native:voice-runtime:get-active-model': { access: 'open' },
  'native:voice-runtime:set-active-model': { access: 'open' },
  'native:voice-runtime:clear-active-model': { access: 'open' },
  'native:voice-runtime:delete-model': { access: 'open' },
  'native:voice-runtime:get-gpu-profile': { access: 'open' },
  'native:voice-runtime:set-gpu-profile': { access: 'open' },

  'native:agent-browser:open-page': { access: 'local-only' },
  'native:agent-browser:attach': { access: 'local-only' },
  'native:agent-browser:detach': { access: 'local-only' },
  'native:agent-browser:run': { access: 'local-only' },
  'native:agent-browser:go': { access: 'local-only' },
  'native:agent-browser:show': { access: 'local-only' },
  'native:agent-browser:take-frame': { access: 'local-only' },
  'native:agent-browser:input': { access: 'local-only' },
  'native:agent-browser:answer': { access: 'local-only' },
  'native:agent-browser:pick': { access: 'local-only' },
  'native:agent-browser:stop-picking': { access: 'local-only' },
  'native:agent-browser:read-selection': { access: 'local-only' },
} as const satisfies DesktopChannelTable

/**
 * Every channel on which a page may call the main process. Requests to the back end are among them, by their dotted
 * names. The page of another computer makes those to its own server, and never to ours.
 */
export const desktopChannels: DesktopChannelTable = {
  ...Object.fromEntries(
    requestMethods
      .filter(({ entry }) => isOffered(entry, 'ipc'))
      .map(({ name }) => [name, { access: 'local-only' } as const]),
  ),
  ...nativeChannels,
}

export class ChannelRefusedError extends Error {
  override readonly name = 'ChannelRefusedError'

  constructor(channel: string) {
    super(`'${channel}' is only for pages of this computer`)
  }
}

/** Answers the page of another computer that calls on a local-only channel. */
export function answerRemotePage(channel: string, spec: DesktopChannelSpec): unknown {
  if ('fallback' in spec) return spec.fallback
  throw new ChannelRefusedError(channel)
}
