/*
 * Draws a code block and, when the conversation has a runner whose shell knows the block's
 * language, a button that runs or stops it. The runner holds the runs and this component no state:
 * on each render it asks for the latest run of its command and shows that run's output and result
 * below the code.
 */
import { Play, Square } from 'lucide-react'
import { printTerminalText } from '#common/text/terminal-escapes.ts'
import { CodeBlock } from '#ui/components/code-blocks/code-block.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useChatCode } from './chat-code.tsx'
import styles from './runnable-code.module.css'
import { commandsOfTranscript } from '#ui/work/files/transcript-commands.ts'

/** The code languages that each shell can run. */
const shellLanguages = {
  posix: new Set(['sh', 'bash', 'zsh', 'shell', 'shellscript', 'console', 'shell-session']),
  cmd: new Set(['cmd', 'bat', 'batch', 'dos']),
}

/**
 * Blocks in these two languages are transcripts, so only the commands taken from them are run.
 * Other code is passed on as it stands.
 */
const commandsOf = (code: string, language: string) =>
  language === 'console' || language === 'shell-session' ? commandsOfTranscript(code) : code

/** A code block in a conversation. A command has a button that runs it in the session's folder. */
export function RunnableCode({ code, language }: { code: string; language: string | undefined }) {
  const t = useTranslation()
  const runner = useChatCode()?.snippetRunner
  // The language must match exactly and belong to the runner's shell: a `bash` block gets no
  // button when the shell is `cmd`.
  const isCommand = runner && language !== undefined && shellLanguages[runner.shell].has(language)
  // A block with nothing but white space trims to an empty command and is drawn without a button.
  const command = isCommand ? commandsOf(code, language).trim() : ''
  if (!runner || command === '') return <CodeBlock code={code} language={language} />
  // Runs are found by the text of the command, so the same trimmed text must be used here and for
  // starting one. Two blocks with the same command show the same run.
  const run = runner.latestRun(command)
  const isRunning = run !== undefined && !run.end
  const output = run && printTerminalText(run.output)
  // Below the output stands one line of status: while running it says so, and afterwards a stop by
  // the person comes before an error, and an error before the exit code.
  return (
    <>
      <CodeBlock
        code={code}
        language={language}
        actions={
          <IconButton
            size="xs"
            label={t(isRunning ? 'markdown.codeBlock.stop' : 'markdown.codeBlock.run')}
            onClick={() => (isRunning ? runner.stop(run.id) : runner.run(command))}
          >
            {isRunning ? <Square aria-hidden /> : <Play aria-hidden />}
          </IconButton>
        }
      />
      {run && (
        <output data-chat-search-skip className={styles.result}>
          {output && <pre>{output}</pre>}
          <span>
            {isRunning
              ? t('markdown.codeBlock.running')
              : run.end?.stopped
                ? t('markdown.codeBlock.stopped')
                : (run.end?.error ?? t('chat.tool.exitCode', { code: run.end?.exitCode ?? 0 }))}
          </span>
        </output>
      )}
    </>
  )
}
