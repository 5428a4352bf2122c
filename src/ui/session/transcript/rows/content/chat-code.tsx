/*
 * Gives the code blocks and file names of a conversation what they need to run commands and to
 * find files in the session's folder. The provider reads the folder from the session's facts,
 * builds a path probe and a snippet runner on it, and shares both through a context. useProbedFile
 * takes the probe from that context and asks it whether a path names a file. Outside of the
 * provider the context is null, and no file is found.
 */
import { createContext, use, useEffect, useMemo, useState, type ReactNode } from 'react'
import type { SnippetRun } from '#common/session/snippet-run.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { useSessionFacts } from '#ui/session/transcript/requests/session-record.ts'
import { useSessionSnippetRuns } from '#ui/work/tasks/snippet-runs.ts'
import { createPathProbe, type PathProbe, type ProbeResult } from '#ui/work/files/path-probe.ts'

/** Runs commands from a conversation in the session's folder. */
export interface SnippetRunner {
  /** The shell on the session's machine. */
  shell: 'posix' | 'cmd'
  run: (command: string) => void
  stop: (runId: string) => void
  latestRun: (command: string) => SnippetRun | undefined
}

/** What code blocks and file names of a conversation need to work. */
export interface ChatCode {
  sessionId: string
  probe: PathProbe
  /** Absent for a session without a folder. */
  snippetRunner?: SnippetRunner
}

const ChatCodeContext = createContext<ChatCode | null>(null)

/** Null outside of a conversation. */
export const useChatCode = (): ChatCode | null => use(ChatCodeContext)

export function ChatCodeProvider({ sessionId, children }: { sessionId: string; children: ReactNode }) {
  const { app } = useBackendClient()
  const folder = useSessionFacts(sessionId, ({ worktreePath }) => worktreePath)
  const isArchived = useSessionFacts(sessionId, ({ archived }) => archived !== undefined && archived !== false)
  // The probe resolves paths against one folder, so another folder needs a new probe instead of
  // the old one's answers.
  const probe = useMemo(() => createPathProbe((paths) => app.statPaths(paths, folder)), [app, folder])
  // An archived session is treated like one without a folder: its commands can't be run, but the
  // probe above still looks up its files.
  const snippetRunner = useSnippetRunner(sessionId, isArchived ? undefined : folder)
  const value = useMemo(
    (): ChatCode => ({ sessionId, probe, ...(snippetRunner && { snippetRunner }) }),
    [sessionId, probe, snippetRunner],
  )
  return <ChatCodeContext value={value}>{children}</ChatCodeContext>
}

const reportFailure = (title: PlainMessageKey) => (err: unknown) => toast.error({ title: translate(title), cause: err })

/**
 * Matches a drive or a network share: `C:\code` and `\\server\share` lead to cmd, `/home/ada` to
 * posix.
 */
const isWindowsPath = (path: string) => /^(?:[a-z]:[\\/]|\\\\)/i.test(path)

function useSnippetRunner(sessionId: string, folder: string | undefined): SnippetRunner | undefined {
  const { agent } = useBackendClient()
  const isAvailable = Boolean(folder)
  const shell = isWindowsPath(folder ?? '') ? 'cmd' : 'posix'
  const { data: runs } = useSessionSnippetRuns(sessionId, isAvailable)
  return useMemo(() => {
    // latestRun searches the list of runs, so there is no runner until that list has loaded.
    if (!isAvailable || !runs) return undefined
    return {
      shell,
      run: (command) =>
        void agent.runSessionSnippet(sessionId, command).catch(reportFailure('markdown.codeBlock.runFailed')),
      stop: (runId) => void agent.stopSessionSnippet(runId).catch(reportFailure('markdown.codeBlock.stopFailed')),
      // A command may have been run repeatedly; the match nearest the end of the list counts.
      latestRun: (command) => runs.findLast((run) => run.command === command),
    }
  }, [agent, sessionId, isAvailable, shell, runs])
}

/** The file that a path in a conversation names; undefined until it is known to exist. */
export function useProbedFile(path: string | undefined): ProbeResult | undefined {
  const probe = useChatCode()?.probe
  const [checked, setChecked] = useState<{ path: string; probe: PathProbe; result: ProbeResult }>()
  useEffect(() => {
    if (!probe || path === undefined || probe.peek(path)) return
    // Set by the cleanup, so that a late answer for an earlier path or probe doesn't replace a
    // newer one.
    let isOver = false
    void probe.check(path).then((result) => {
      if (!isOver) setChecked({ path, probe, result })
    })
    return () => {
      isOver = true
    }
  }, [probe, path])
  if (path === undefined) return undefined
  // The state outlives a change of path: right after one, it still holds the earlier file. Hence
  // both path and probe must match.
  const isOwn = checked?.path === path && checked.probe === probe && checked.result.state === 'file'
  return probe?.peek(path) ?? (isOwn ? checked.result : undefined)
}
