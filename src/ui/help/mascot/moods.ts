/**
 * Lists the moods once, as a constant tuple from which the union type is derived.
 */
export const mascotMoods = [
  'idle',
  'thinking',
  'found',
  'attention',
  'asleep',
  'listening',
  'wistful',
  'loading',
] as const
export type MascotMood = (typeof mascotMoods)[number]
