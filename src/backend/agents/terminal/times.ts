/** Every wait of agents in terminals, in milliseconds. */
export const defaultTerminalTimes = {
  /** How long a program that has just started must be silent to take input. */
  readyAfterMs: 2500,
  /** How long a program is waited for that is to say when it has started: older versions say nothing. */
  startStatusMs: 20_000,
  /** How long a program without hooks must be silent until its turn is over. */
  idleAfterMs: 20_000,
  /** How often the screen is looked at of a program without hooks that is never silent. */
  dialogLookMs: 500,
  /** Output that comes within this time after a key is taken for its echo. */
  echoMs: 1500,
  /** After this time, the screen is looked at again before the input line counts as gone. */
  lineLookMs: 150,
  /** How long at most an Enter waits until the program shows what was pasted. */
  pasteReadMs: 3000,
  /**
   * How long at most the person's keys wait until the program has taken the line. Some programs run their hooks before
   * that.
   */
  enterReadMs: 10_000,
  /** How long a program must be silent until it is believed that it rests. */
  demotionQuietMs: 2500,
  /** How long to wait for the hook that ends the turn: it tells more than the status does. */
  stopWaitMs: 5000,
  /** A request that is younger than this belongs to the next dialog, not to the one that the program has closed. */
  dialogAgeMs: 500,
  interruptQuietMs: 3000,
  interruptGiveUpMs: 15_000,
  /** How often a program that wants several interrupt keys is looked at until it has obeyed them. */
  interruptLookMs: 1500,
  /** The pause after the interrupt key: what is typed sooner would be read as a part of it. */
  afterInterruptMs: 400,
  hookSilenceMs: 20_000,
  childRunSilenceMs: 30 * 60_000,
  statusLineReleaseMs: 1000,
  /** The pause between a paste and its Enter: programs take one that follows at once for a part of the paste. */
  enterAfterMs: 400,
  /** The pause between an Enter and what the person typed meanwhile: programs would read both together. */
  keysAfterEnterMs: 200,
  /** The pause between keys and what is pasted after them. */
  pasteAfterMs: 400,
  submitConfirmMs: 20_000,
  cleanDraftMs: 500,
  /** How long a wake or a prompt that was handed to a hook or an extension may take to begin its turn. */
  inFlightMs: 30_000,
  helperUnarmedMs: 60_000,
  bindWaitMs: 15_000,
  identityListingMs: 1500,
  /** How long the events of a launch are kept that is not registered yet. */
  openingWindowMs: 60_000,
  /** A resumed program that ends within this time has refused the conversation. */
  resumeConfirmMs: 15_000,
}

export type TerminalTimes = typeof defaultTerminalTimes
