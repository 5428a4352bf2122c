import { isConnectStage, type ConnectStage } from '#common/remote/connect-progress.ts'

const markerWord = 'ORVANE_STAGE'

/** A line that a script prints on a host when a stage begins, or to show that it is still at work. */
export const stageMarker = (stage: ConnectStage): string => `${markerWord} ${stage}`

/** Takes the markers out of what a script has printed so far. A line that is not whole yet stays in the rest. */
export function takeStages(text: string): { stages: ConnectStage[]; rest: string } {
  const stages: ConnectStage[] = []
  const rest = text.replace(markerLines, (_line, stage: string) => {
    if (isConnectStage(stage)) stages.push(stage)
    return ''
  })
  return { stages, rest }
}

const markerLines = new RegExp(`^${markerWord} (\\S+)\\r?\\n`, 'gm')

const [beats, beatSeconds] = [240, 5]

/**
 * Shell lines that show life while a script is silent, for 20 minutes at most. The named variable holds what
 * `buildHeartbeatStopFragment` ends.
 */
export const buildHeartbeatFragment = (stage: ConnectStage, variable: string): string => `
echo '${stageMarker(stage)}' || :
(
  beat=0
  while [ "$beat" -lt ${beats} ]; do
    # It outlives this loop by a moment, and must not keep the connection open.
    sleep ${beatSeconds} </dev/null >/dev/null 2>&1
    echo '${stageMarker(stage)}' || exit 0
    beat=$((beat + 1))
  done
) 2>/dev/null &
${variable}=$!
`

export const buildHeartbeatStopFragment = (variable: string): string => `kill "$${variable}" 2>/dev/null || :
`
