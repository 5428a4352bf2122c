/*
 * Collects the moments at which something happened and offers controls to step through them.
 * `useReplayFrames` grows the list as new turns come in; `ReplayControl` turns the shown time into
 * a position in that list and reports a new time when it plays or is dragged. The shown time
 * itself belongs to the caller, so playing advances only if the caller passes the reported time
 * back as `asOf`.
 */
import { Pause, Play, X } from 'lucide-react'
import { useEffect, useEffectEvent, useReducer, useState } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { replayStart, stepReplay, type ReplayCursor } from '../model/replay.ts'
import type { AgentGraphTurn } from '../model/session-turns.ts'
import styles from './graph.module.css'

type ReplaySource = ReadonlyMap<string, readonly AgentGraphTurn[]>

interface ReplayFrames {
  source: ReplaySource | null
  cursor: ReplayCursor
  frames: readonly number[]
}

const noFrames: ReplayFrames = { source: null, cursor: replayStart, frames: [] }

/**
 * Taking the same source twice changes nothing. A null source throws away both frames and cursor,
 * so a replay that is turned on again starts afresh. Otherwise the cursor marks what was already
 * read, and just the new frames are appended.
 */
function takeSource(state: ReplayFrames, source: ReplaySource | null): ReplayFrames {
  if (source === state.source) return state
  if (!source) return noFrames
  const { frames, next } = stepReplay(source, state.cursor)
  return { source, cursor: next, frames: frames.length > 0 ? [...state.frames, ...frames] : state.frames }
}

/** The times at which something happened, while the replay is on. New ones are added as they come. */
export function useReplayFrames(isOn: boolean, source: ReplaySource): readonly number[] {
  const [state, take] = useReducer(takeSource, noFrames)
  const current = isOn ? source : null
  // Updates state during render, which React answers by rendering again at once. It settles
  // because the reducer stores the source; a caller that made a new map on each render would loop
  // without end.
  if (state.source !== current) take(current)
  return state.frames
}

interface ReplayControlProps {
  frames: readonly number[]
  /** The shown time in milliseconds; null for the present. */
  asOf: number | null
  onChange: (asOf: number | null) => void
  onClose: () => void
}

const stepMs = 350

export function ReplayControl({ frames, asOf, onChange, onClose }: ReplayControlProps) {
  const t = useTranslation()
  const [isPlaying, setPlaying] = useState(false)
  const last = frames.length - 1
  // The last frame at or before `asOf`: with frames 100, 200 and 300, a time of 250 gives index 1.
  // A time before the first frame gives 0.
  const index =
    asOf === null
      ? last
      : Math.max(
          frames.findLastIndex((frame) => frame <= asOf),
          0,
        )
  // An effect event sees the latest `index` and `onChange`, so the timer needn't restart at each
  // frame.
  const step = useEffectEvent(() => {
    if (index >= last) setPlaying(false)
    else onChange(frames[index + 1]!)
  })
  useEffect(() => {
    if (!isPlaying) return
    const timer = setInterval(() => step(), stepMs)
    return () => clearInterval(timer)
  }, [isPlaying])
  if (frames.length === 0) return null

  const play = () => {
    // Playing from the end starts over at the first frame.
    if (!isPlaying && index >= last) onChange(frames[0]!)
    setPlaying(!isPlaying)
  }
  const time = new Intl.DateTimeFormat(t.locale, { timeStyle: 'medium' }).format(frames[index])
  return (
    <div role="group" aria-label={t('agentGraph.control.replay')} className={styles.replay}>
      <IconButton label={t(isPlaying ? 'agentGraph.replay.pause' : 'agentGraph.replay.play')} onClick={play}>
        {isPlaying ? <Pause aria-hidden /> : <Play aria-hidden />}
      </IconButton>
      <input
        type="range"
        min={0}
        max={last}
        value={index}
        aria-label={t('agentGraph.replay.moment')}
        aria-valuetext={time}
        onChange={({ target }) => {
          // Dragging stops the playback, which would otherwise move on from the chosen frame.
          setPlaying(false)
          onChange(frames[target.valueAsNumber]!)
        }}
      />
      <span>{time}</span>
      <IconButton label={t('common.close')} onClick={onClose}>
        <X aria-hidden />
      </IconButton>
    </div>
  )
}
