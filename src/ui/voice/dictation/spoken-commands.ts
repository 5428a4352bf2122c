export type SpokenCommand = 'send' | 'cancel' | 'clear'

/** In the languages of the interface, whichever of them it is shown in. */
const words: Record<SpokenCommand, readonly string[]> = {
  send: ['send', 'send it', 'envía', 'envíalo', 'enviar'],
  cancel: ['cancel', 'cancela', 'cancelar'],
  clear: ['clear', 'clear it', 'borra', 'bórralo', 'borrar'],
}

/** Only when nothing else was said: within a sentence, they are words. */
export function readSpokenCommand(text: string): SpokenCommand | undefined {
  const said = text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\s]/gu, '')
    .trim()
  return (Object.keys(words) as SpokenCommand[]).find((command) => words[command].includes(said))
}
