import { indexOfHighest } from '../model-outputs.ts'

export interface JointStep<State> {
  /** A score for each token, followed by one for each number of frames to advance by. */
  scores: Float32Array
  state: State
}

interface DecodeOptions<State> {
  frames: number
  vocabularySize: number
  blankId: number
  initialState: State
  /** Runs the model on one frame, given the last token. */
  run: (frame: number, lastToken: number, state: State) => Promise<JointStep<State>>
}

/** The most tokens for one frame, so that a model that gets stuck there doesn't write for ever. */
const maxSymbolsPerFrame = 10

/** Takes the likeliest token at each step, and advances by as many frames as the model says. */
export async function decodeGreedily<State>(options: DecodeOptions<State>): Promise<{ ids: number[]; steps: number }> {
  const { frames, vocabularySize, blankId, run } = options
  const ids: number[] = []
  let state = options.initialState
  let [frame, symbols, steps] = [0, 0, 0]
  while (frame < frames) {
    const next = await run(frame, ids.at(-1) ?? blankId, state)
    steps++
    const token = indexOfHighest(next.scores, 0, vocabularySize)
    const skip = indexOfHighest(next.scores, vocabularySize) - vocabularySize
    if (token !== blankId) {
      ids.push(token)
      state = next.state
      symbols++
    }
    const mustMove = token === blankId || symbols >= maxSymbolsPerFrame
    if (skip === 0 && !mustMove) continue
    frame += Math.max(1, skip)
    symbols = 0
  }
  return { ids, steps }
}
