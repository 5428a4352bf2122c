/**
 * Prompt characters, the most certain first. A line with `#` may also be a comment, and one with `>` output, so these
 * count only when no other prompt is found.
 */
const prompts = ['$', '%', '#', '>']

/** Extracts the commands from a terminal's transcript: lines that begin with a prompt. All other lines are output. */
export function commandsOfTranscript(transcript: string): string {
  const lines = transcript.split('\n').map((line) => {
    const [, prompt, command = line] = /^\s*([$%#>])\s+(.*)$/.exec(line) ?? []
    return { prompt, command }
  })
  const own = prompts.find((each) => lines.some(({ prompt }) => prompt === each))
  const commands: string[] = []
  let goesOn = false
  for (const { prompt, command } of lines) {
    if (!goesOn && (own === undefined || prompt !== own)) continue
    commands.push(command)
    goesOn = command.endsWith('\\')
  }
  return commands.join('\n')
}
