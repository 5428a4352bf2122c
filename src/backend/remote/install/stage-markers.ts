import { isConnectStage, type ConnectStage, type StageProgress } from '#common/remote/connect-progress.ts'

const markerWord = 'ORVANE_STAGE'

/** A line that a script prints on a host when a stage begins, or to show that it is still at work. */
export const stageMarker = (stage: ConnectStage): string => `${markerWord} ${stage}`

/** Takes the markers out of what a script has printed so far. A line that is not whole yet stays in the rest. */
export function takeStages(text: string): { stages: StageProgress[]; rest: string } {
  const stages: StageProgress[] = []
  const rest = text.replace(markerLines, (_line, stage: string, bytes: string | undefined) => {
    if (isConnectStage(stage)) stages.push({ stage, ...(bytes !== undefined && { bytesDone: Number(bytes) }) })
    return ''
  })
  return { stages, rest }
}

/** A line with a stage, and with the number of finished bytes where a script counts them. */
const markerLines = new RegExp(`^${markerWord} (\\S+)(?: (\\d+))?\\r?\\n`, 'gm')

const beatingSeconds = 20 * 60

/**
 * Shell lines that show life while a script is silent, for 20 minutes at most. The named variable holds what
 * `buildHeartbeatStopFragment` ends. `countBytes` is a command that prints how much is done.
 */
export const buildHeartbeatFragment = (
  stage: ConnectStage,
  variable: string,
  { everySeconds = 5, countBytes }: { everySeconds?: number; countBytes?: string } = {},
): string => `
echo '${stageMarker(stage)}' || :
(
  beat=0
  while [ "$beat" -lt ${beatingSeconds / everySeconds} ]; do
    # It outlives this loop by a moment, and must not keep the connection open.
    sleep ${everySeconds} </dev/null >/dev/null 2>&1
    echo ${countBytes ? `"${stageMarker(stage)} $(${countBytes})"` : `'${stageMarker(stage)}'`} || exit 0
    beat=$((beat + 1))
  done
) 2>/dev/null &
${variable}=$!
`

/**
 * Ends the heartbeat. It takes a KILL, because a shell that was only just forked would miss any milder signal, and beat
 * on.
 */
export const buildHeartbeatStopFragment = (variable: string): string => `kill -KILL "$${variable}" 2>/dev/null || :
`
