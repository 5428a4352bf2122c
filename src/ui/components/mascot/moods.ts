/**
 * Names the moods; `durations` needs an entry for each.
 */
export type MascotMood = 'idle' | 'thinking' | 'found' | 'attention' | 'asleep' | 'listening' | 'wistful' | 'loading'
