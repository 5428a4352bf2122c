/*
 * Decides from the command line alone whether a start ends in the terminal, with help, the version
 * or a refusal, or goes on. The sets of switches are built once from the shared names, and
 * `answerCommandLine` holds each word against them. Checks run in a fixed order and the first that
 * applies answers.
 */
import { switchesOf, switchValue } from '#platform/folders.ts'
import { backgroundSwitch, dataFolderSwitch, launcherSwitches, resumeSwitch, webgpuSwitch } from './switches.ts'

export interface CommandLineAnswer {
  text: string
  exitCode: number
}

/**
 * Not every accepted switch is listed here: the one for resuming, for instance, is known but not
 * shown.
 */
const help = `Usage: orvane [OPTION]... [LINK]
From a checkout: npm start -- [OPTION]... [LINK]

Opens Orvane, or brings it to the front. A LINK begins with orvane: and leads to what it names.

  ${launcherSwitches.newWindow}            opens one more window
  ${launcherSwitches.launcher}         opens the launcher
  ${backgroundSwitch}            opens no window
  ${launcherSwitches.end}                   ends Orvane without a question
  ${dataFolderSwitch}=FOLDER  keeps all data in FOLDER, apart from other Orvanes
  --help                  shows this
  --version               shows the version`

/**
 * The four taken out by name stand alone; whatever else the launcher knows may carry a value.
 */
const { end, launcher, newWindow, routed, ...valuedSwitches } = launcherSwitches
const flags = new Set<string>([end, launcher, newWindow, routed, backgroundSwitch, resumeSwitch])
/** Switches whose value may also follow as the next word. */
const spacedSwitches = new Set<string>([dataFolderSwitch, webgpuSwitch])
const known = new Set<string>([...flags, ...spacedSwitches, ...Object.values(valuedSwitches)])
/**
 * Cuts from the first `=`, even when the value has line breaks: `--end=now` becomes `--end`.
 */
const nameOf = (option: string) => option.replace(/=.*$/s, '')

/** What a start answers in the terminal without starting anything. Null for one that is to go on. */
export function answerCommandLine(args: readonly string[], version: string): CommandLineAnswer | null {
  const words = switchesOf(args)
  const options = words.filter((each) => each.startsWith('-'))
  // Comes before the refusals, so a wrong option beside `--help` still gets the help.
  if (options.some((each) => each === '--help' || each === '-h')) return { text: help, exitCode: 0 }
  if (options.some((each) => each === '--version' || each === '-v')) return { text: version, exitCode: 0 }
  const refuse = (reason: string) => ({ text: `orvane: ${reason}\nTry --help.`, exitCode: 2 })
  const wrong = options.find((each) => !known.has(nameOf(each)))
  if (wrong !== undefined) return refuse(`there is no option ${wrong}`)
  // A flag that differs from its own name had a value attached, as `--end=now` does from `--end`.
  const valued = options.map(nameOf).find((each, at) => flags.has(each) && each !== options[at])
  if (valued !== undefined) return refuse(`${valued} takes no value`)
  // A word with a colon passes as a link, and one right after a spaced switch as its value. In
  // `--user-data-dir /data stop`, `/data` is taken but `stop` is refused, as it follows a plain
  // word.
  const stray = words.find((each, at) => /^[^-:][^:]*$/.test(each) && !spacedSwitches.has(words[at - 1] ?? ''))
  if (stray !== undefined) return refuse(`"${stray}" is neither an option nor a link`)
  const namesFolder = options.some((each) => each.startsWith(dataFolderSwitch))
  // Else the data of every day would open.
  if (namesFolder && !switchValue(args, dataFolderSwitch.slice(2))) return refuse(`${dataFolderSwitch} takes a folder`)
  return null
}
