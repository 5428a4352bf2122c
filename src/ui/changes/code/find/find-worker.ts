import { findMatches } from './find-matches.ts'

/** An expression can take for ever, and only a worker can be ended in the middle of one. */
addEventListener('message', ({ data }: MessageEvent<Parameters<typeof findMatches>>) => {
  postMessage(findMatches(...data))
})
