/** The strongest first: beside it, `#` begins a comment, and `>` is what a program has written. */
const prompts = ['$', '%', '#', '>']

/** The commands in a terminal's transcript, where each begins with a prompt and all other lines are output. */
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
