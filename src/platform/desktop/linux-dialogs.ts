/*
 * Shows file and message dialogs by running zenity or kdialog. Each program is described by
 * functions that only build arguments, and `createLinuxDialogs` runs the one it finds. A message
 * also yields a `read` function that turns the exit code and output into the index of a button. It
 * remembers how the buttons were assigned, so it must be used with the arguments from the same
 * call.
 */
import { join } from 'node:path'
import { spawnCapture } from '#backend/foundation/processes/run-program.ts'
import type { Dialogs, FileFilter, MessageOptions } from '../dialogs.ts'
import { findProgram } from '../find-program.ts'

/** The arguments of one dialog program, and how its answers read. */
interface DialogProgram {
  save(options: FileOptions): string[]
  open(options: FileOptions & { folders?: boolean; multiple?: boolean }): string[]
  message(options: MessageOptions): { args: string[]; read: (exitCode: number, output: string) => number }
}

interface FileOptions {
  title?: string
  defaultPath?: string
  filters?: FileFilter[]
}

/**
 * Extensions come without a dot: `png` and `jpg` become `*.png *.jpg`.
 */
const patterns = ({ extensions }: FileFilter) => extensions.map((each) => `*.${each}`).join(' ')
const list = <Item>(items: Item[] | undefined, toArgs: (item: Item) => string[]) => (items ?? []).flatMap(toArgs)

/** Closing a dialog answers like its cancel button, so one button has to be that. */
const cancelOf = ({ buttons, cancelId = buttons.length - 1 }: MessageOptions) => cancelId

export const zenity: DialogProgram = {
  save: (options) => ['--save', '--confirm-overwrite', ...zenityFile(options)],
  open: (options) => [
    // It opens a folder only when the name ends like one.
    ...zenityFile({
      ...options,
      ...(options.folders && options.defaultPath && { defaultPath: join(options.defaultPath, '/') }),
    }),
    ...(options.folders ? ['--directory'] : []),
    ...(options.multiple ? ['--multiple', '--separator=\n'] : []),
  ],
  message(options) {
    const { type = 'info', title, message, detail, buttons, defaultId } = options
    // A missing or empty detail leaves no blank lines behind.
    const text = [message, detail].filter(Boolean).join('\n\n')
    const common = [`--title=${title ?? ''}`, `--text=${text}`, '--no-markup']
    // With one button or none there is nothing to choose: every way of ending answers 0, and a
    // question is shown as plain information, since zenity's question dialog has two buttons.
    if (buttons.length < 2) {
      const kind = type === 'question' ? 'info' : type
      return { args: [`--${kind}`, ...common, `--ok-label=${buttons[0] ?? 'OK'}`], read: () => 0 }
    }
    const cancel = cancelOf(options)
    // For Quit, Cancel and Details with cancel at 1, `accept` is 0 and `others` is [2].
    const [accept, ...others] = buttons.keys().filter((at) => at !== cancel)
    return {
      args: [
        '--question',
        ...common,
        `--ok-label=${buttons[accept!]}`,
        `--cancel-label=${buttons[cancel]}`,
        ...others.map((at) => `--extra-button=${buttons[at]}`),
        ...(defaultId === cancel ? ['--default-cancel'] : []),
      ],
      read(exitCode, output) {
        if (exitCode === 0) return accept!
        // Cancelling, closing and an extra button all end with a code other than 0, so only the
        // printed label tells them apart. Output that matches no extra button means cancel.
        return others.find((at) => buttons[at] === output.trimEnd()) ?? cancel
      },
    }
  },
}

const zenityFile = ({ title, defaultPath, filters }: FileOptions) => [
  '--file-selection',
  ...(title ? [`--title=${title}`] : []),
  ...(defaultPath ? [`--filename=${defaultPath}`] : []),
  ...list(filters, (filter) => [`--file-filter=${filter.name} | ${patterns(filter)}`]),
]

export const kdialog: DialogProgram = {
  save: (options) => kdialogFile('--getsavefilename', options),
  open: ({ folders, multiple, ...options }) => [
    ...(multiple ? ['--multiple', '--separate-output'] : []),
    ...kdialogFile(folders ? '--getexistingdirectory' : '--getopenfilename', options),
  ],
  message(options) {
    const { type = 'info', title, message, detail, buttons } = options
    const text = [message, detail].filter(Boolean).join('\n\n')
    // It takes a text with tags for markup unless the whole is.
    const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br>')
    const common = [`--title=${title ?? ''}`]
    if (buttons.length < 2) {
      // kdialog has its own names for these kinds.
      const kind = { info: 'msgbox', question: 'msgbox', warning: 'sorry', error: 'error' }[type]
      return { args: [...common, `--${kind}`, `<qt>${escaped}</qt>`], read: () => 0 }
    }
    const cancel = cancelOf(options)
    const [accept, other] = buttons.keys().filter((at) => at !== cancel)
    // With two buttons, "no" is the cancel button. With three, "no" is the other one and cancel
    // gets its own label.
    const labels =
      other === undefined
        ? ['--yes-label', buttons[accept!]!, '--no-label', buttons[cancel]!]
        : ['--yes-label', buttons[accept!]!, '--no-label', buttons[other]!, '--cancel-label', buttons[cancel]!]
    const kind = other === undefined ? '--yesno' : '--yesnocancel'
    return {
      args: [...common, ...labels, kind, `<qt>${escaped}</qt>`],
      // kdialog ends with 0 for yes, 1 for no and 2 for cancel. For Quit, Cancel and Details with
      // cancel at 1, these give 0, 2 and 1; with only two buttons, 1 means cancel too.
      read: (exitCode) => (exitCode === 0 ? accept! : exitCode === 1 && other !== undefined ? other : cancel),
    }
  },
}

/**
 * The start path goes by position ahead of the filters, so `.` fills its place when none is given.
 * All filters share one argument, a line for each, such as `Images (*.png *.jpg)`.
 */
const kdialogFile = (kind: string, { title, defaultPath, filters = [] }: FileOptions) => [
  ...(title ? [`--title=${title}`] : []),
  kind,
  defaultPath || '.',
  ...(filters.length > 0 ? [filters.map((filter) => `${filter.name} (${patterns(filter)})`).join('\n')] : []),
]

/** The desktop's dialogs; null when it brings no program for them. */
export function createLinuxDialogs(env = process.env): Dialogs | null {
  const path = findProgram(['zenity', 'kdialog'], { env })
  if (!path) return null
  const program = path.endsWith('zenity') ? zenity : kdialog

  const ask = async (args: string[]) => {
    const outcome = await spawnCapture(path, args, 0, { env })
    // Only a program that cannot be started is an error here; other exit codes are left to the
    // caller, since they carry answers.
    if (outcome.kind === 'enoent') throw outcome.spawnError
    return outcome.result
  }
  const choose = async (args: string[]) => {
    const { exitCode, stdout } = await ask(args)
    // A cancelled dialog gives an empty list. Paths are split at line breaks, which is why `open`
    // asks both programs to separate multiple files that way.
    return exitCode === 0 ? stdout.split('\n').filter(Boolean) : []
  }
  return {
    save: async (_window, options) => (await choose(program.save(options)))[0] ?? null,
    open: (_window, options) => choose(program.open(options)),
    async message(_window, options) {
      const { args, read } = program.message(options)
      const { exitCode, stdout } = await ask(args)
      return read(exitCode, stdout)
    },
  }
}
