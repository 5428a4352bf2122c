/** Whether Orvane keeps the machine awake right now. */
export interface SleepBlockingStatus {
  /** `denied`: the system refused. `unsupported`: it has no program for it. `failed`: that program ended. */
  state: 'idle' | 'blocking' | 'denied' | 'unsupported' | 'failed'
  /** The program's own words. */
  detail?: string
}
