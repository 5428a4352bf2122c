/*
 * Builds a real `OrbiterPtySession` against a test installation and records what it reports
 * through its callbacks. Output collects in `seen.text` and `seen.superseded`, other callbacks
 * become strings in `seen.events`, and log entries go to `lines`. A test acts on the terminal and
 * then awaits `prints` or `tells`, which poll that shared record.
 */
import { randomUUID } from 'node:crypto'
import type { TestInstallation } from '#backend/terminals/orbiter-host/testing/test-installation.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { waitUntil } from '#test/kit/processes.ts'
import type { HostedTerminalCallbacks, HostedTerminalOptions, OutputMarker } from '../hosted-terminal.ts'
import { OrbiterPtySession } from '../orbiter-pty-session.ts'

/** For tests: a hosted terminal with all that it told of itself. */
export function createTestTerminal(
  { installation }: Pick<TestInstallation, 'installation'>,
  { shell, ...options }: Partial<HostedTerminalOptions> & { shell: string },
) {
  const id = options.id ?? randomUUID()
  const seen = { text: '', superseded: '', events: [] as string[], markers: [] as (OutputMarker | undefined)[] }
  // Turns a callback into one line of text, leaving out the terminal id. Under the name 'resized',
  // the details 80 and undefined give 'resized 80 -', because `JSON.stringify` has no text for
  // undefined.
  const note =
    (name: string) =>
    (_id: string, ...details: unknown[]) =>
      void seen.events.push([name, ...details.map((detail) => JSON.stringify(detail) ?? '-')].join(' '))
  const callbacks: HostedTerminalCallbacks = {
    onData(_id, data, marker) {
      seen.text += data
      seen.markers.push(marker)
    },
    onSupersededOutput: (_id, text) => void (seen.superseded += text),
    whenOutputParsed: () => Promise.resolve(),
    onOutputReset: note('reset'),
    onOutputResynced: note('resynced'),
    onResized: note('resized'),
    keepExit: () => Promise.resolve(),
    onExit: note('exit'),
    onSupervisorLost: note('lost'),
    onConnectionChanged: note('connection'),
  }
  const { logger, lines } = createRecordingLogger()
  const terminal = new OrbiterPtySession(
    {
      id,
      incarnation: id,
      owner: { kind: 'terminal', terminalId: id },
      worktreePath: '/',
      worktreeId: '',
      repoId: '',
      taskId: null,
      label: 'Terminal',
      shell,
      cols: 80,
      rows: 24,
      ...options,
    },
    {
      orbiters: installation,
      callbacks,
      logger,
      reconnectDelayMs: 10,
      launch: { environment: { PATH: process.env.PATH, PS1: '$ ' } },
    },
  )
  return {
    terminal,
    seen,
    lines,
    // The collected text is never cleared, so this also succeeds at once for something printed
    // earlier.
    prints: (text: string) => waitUntil(() => seen.text.includes(text), { what: () => `${text} in ${seen.text}` }),
    // The entry must match as a whole, details included; the bare name matches only an event
    // without details.
    tells: (event: string) =>
      waitUntil(() => seen.events.includes(event), { what: () => `${event} in ${seen.events.join(', ')}` }),
  }
}
