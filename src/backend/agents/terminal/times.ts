/** Every wait of agents in terminals, in milliseconds. */
export const defaultTerminalTimes = {
  /** A program that has just started takes input after so much silence. */
  readyAfterMs: 2500,
  /** A program that is to say when it has started is waited for so long: older versions say nothing. */
  startStatusMs: 20_000,
  /** Without hooks, a turn is over after so much silence. */
  idleAfterMs: 20_000,
  /** Without hooks, the screen of a program that is never silent is looked at so often. */
  dialogLookMs: 500,
  /** Output that follows a key so soon is its echo. */
  echoMs: 1500,
  /** Before its line counts as gone, the screen is looked at again. */
  lineLookMs: 150,
  /** For so long at most, an Enter waits until the program shows what it was pasted. */
  pasteReadMs: 3000,
  /** For so long at most, the person's keys wait until the program has taken the line. Some run their hooks before that. */
  enterReadMs: 10_000,
  /** A program that says it rests is believed after so much silence. */
  demotionQuietMs: 2500,
  /** The hook that ends the turn tells more than the status does, so it is waited for. */
  stopWaitMs: 5000,
  /** A younger request belongs to the next dialog, not to the one that the program has closed. */
  dialogAgeMs: 500,
  interruptQuietMs: 3000,
  interruptGiveUpMs: 15_000,
  /** So often, a program that wants several interrupt keys is looked at until it has obeyed them. */
  interruptLookMs: 1500,
  /** What is typed sooner after the interrupt key would be read as part of it. */
  afterInterruptMs: 400,
  hookSilenceMs: 20_000,
  childRunSilenceMs: 30 * 60_000,
  statusLineReleaseMs: 1000,
  /** Programs take an Enter that follows a paste at once for a part of the paste. */
  enterAfterMs: 400,
  /** Programs read what the person typed meanwhile together with an Enter that comes just before it. */
  keysAfterEnterMs: 200,
  /** Between keys and what is pasted behind them. */
  pasteAfterMs: 400,
  submitConfirmMs: 20_000,
  cleanDraftMs: 500,
  /** A wake or a prompt that was handed to a hook or an extension begins its turn within this time. */
  inFlightMs: 30_000,
  helperUnarmedMs: 60_000,
  bindWaitMs: 15_000,
  identityListingMs: 1500,
  /** For so long the events of a launch that is not registered yet are kept. */
  openingWindowMs: 60_000,
  /** A program that ends sooner after a resume has refused it. */
  resumeConfirmMs: 15_000,
}

export type TerminalTimes = typeof defaultTerminalTimes
