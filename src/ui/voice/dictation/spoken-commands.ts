export type SpokenCommand = 'send' | 'cancel' | 'clear'

/** All languages of the interface count, whichever is shown: people may speak another one than they read. */
const words: Record<SpokenCommand, readonly string[]> = {
  send: ['send', 'send it', 'envía', 'envíalo', 'enviar'],
  cancel: ['cancel', 'cancela', 'cancelar'],
  clear: ['clear', 'clear it', 'borra', 'bórralo', 'borrar'],
}

/** Reads a text as a command only when it is nothing else: within a sentence, the same words are dictated. */
export function readSpokenCommand(text: string): SpokenCommand | undefined {
  const said = text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\s]/gu, '')
    .trim()
  return (Object.keys(words) as SpokenCommand[]).find((command) => words[command].includes(said))
}
