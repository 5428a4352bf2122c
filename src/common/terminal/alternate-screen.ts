interface EmulatorTerminal {
  readonly rows: number
  readonly buffer: { onBufferChange(listener: () => void): unknown }
}

/**
 * The alternate screen has nothing to scroll back to. Where a terminal was higher before its program entered that screen, the
 * emulator keeps lines above it all the same, which take the wheel's turns away from the program.
 */
export function keepNothingAboveAlternateScreen(terminal: EmulatorTerminal): void {
  const { _core: core } = terminal as unknown as { _core: { buffers: { alt: { lines: { maxLength: number } } } } }
  terminal.buffer.onBufferChange(() => (core.buffers.alt.lines.maxLength = terminal.rows))
}
