/*
 * Changes the settings of a session: its mode, preset, config options and MCP servers. The hooks
 * spread settingFailed into their options, so a failure is told even when quiet and the sessions
 * are read again.
 */
import type { SessionPreset } from '#common/session/start-request.ts'
import { useSessionAction } from './session-action.ts'

interface OfSession {
  sessionId: string
}

/**
 * The controls show a choice at once. After a failure, the sessions are read again, and show what the agent really
 * uses.
 */
const settingFailed = {
  failed: 'agent.response.settingFailed',
  readsSessionsAfterFailure: true,
  tellsQuietFailures: true,
} as const

/**
 * `failed` stands after the spread, so it replaces the shared title; placed before it, the shared
 * one would win.
 */
export const useSetSessionMode = () =>
  useSessionAction(
    (agent, { sessionId, modeId }: OfSession & { modeId: string }) => agent.setSessionMode(sessionId, modeId),
    {
      ...settingFailed,
      failed: 'agent.response.modeFailed',
      toastId: ({ sessionId }) => `session-mode-failed:${sessionId}`,
    },
  )

export const useApplySessionPreset = () =>
  useSessionAction(
    (agent, { sessionId, preset }: OfSession & { preset: SessionPreset }) =>
      agent.applySessionPreset(sessionId, preset),
    { ...settingFailed, toastId: ({ sessionId }) => `session-preset-failed:${sessionId}` },
  )

/**
 * The notice id includes the option: failures of options `a` and `b` show two notices, while a
 * second failure of `a` replaces the first.
 */
export const useSetSessionConfigOption = () =>
  useSessionAction(
    (agent, { sessionId, configId, value }: OfSession & { configId: string; value: string | boolean }) =>
      agent.setSessionConfigOption(sessionId, configId, value),
    { ...settingFailed, toastId: ({ sessionId, configId }) => `session-config-failed:${sessionId}:${configId}` },
  )

export const useSetSessionMcpServer = () =>
  useSessionAction(
    (agent, { sessionId, name, enabled }: OfSession & { name: string; enabled: boolean | null }) =>
      agent.setSessionMcpServer(sessionId, name, enabled),
    { ...settingFailed, toastId: ({ sessionId, name }) => `session-mcp-failed:${sessionId}:${name}` },
  )
