import type { ShellWord } from './shell-text.ts'

/** Knowledge about programs that agents run from a shell. */

interface OptionForms {
  /** Options that take the next word as their value. */
  valued?: string
  flags?: string
}

interface Wrapper extends OptionForms {
  /** How many words of its own stand between its options and the program that it runs. */
  operands?: number
  /** Set when the wrapper changes nothing about what the program may do. */
  plain?: true
}

/** Programs that run another program, which follows them on the command line. */
const wrappers: Record<string, Wrapper> = {
  sudo: { valued: '-u -g -h -p -C -T -D --user --group', flags: '-A -b -E -H -i -k -K -n -P -S -s --preserve-env' },
  doas: { valued: '-u -C', flags: '-n -s -L' },
  env: { valued: '-u --unset -C --chdir', flags: '-i -0 -v --ignore-environment' },
  time: { valued: '-f -o', flags: '-p -v -a', plain: true },
  nice: { valued: '-n --adjustment', plain: true },
  ionice: { valued: '-c -n -p', flags: '-t', plain: true },
  nohup: { plain: true },
  setsid: { flags: '-c -f -w', plain: true },
  timeout: {
    valued: '-k -s --kill-after --signal',
    flags: '-v --foreground --preserve-status',
    operands: 1,
    plain: true,
  },
  stdbuf: { valued: '-i -o -e', plain: true },
  command: { flags: '-p', plain: true },
  exec: { valued: '-a', flags: '-c -l', plain: true },
  xargs: { valued: '-a -d -E -I -L -n -P -s --max-args --max-procs', flags: '-0 -p -r -t -x --null --no-run-if-empty' },
}

interface Subcommands extends OptionForms {
  /** Whether `run` is followed by the name of one of the project's scripts. */
  runsScripts?: true
  /** Whether the word after a subcommand is always an argument. */
  short?: true
}

const nodePackages = {
  valued: '-C --dir --cwd --prefix -w --workspace --filter -F',
  flags: '-s --silent -r --recursive',
}

const withSubcommands: Record<string, Subcommands> = {
  git: {
    valued: '-C -c --git-dir --work-tree --namespace --exec-path',
    flags: '-p -P --paginate --no-pager --bare --no-optional-locks --literal-pathspecs',
    short: true,
  },
  npm: { ...nodePackages, runsScripts: true },
  pnpm: { ...nodePackages, runsScripts: true },
  yarn: { ...nodePackages, runsScripts: true },
  bun: { ...nodePackages, runsScripts: true },
  deno: { short: true },
  cargo: { valued: '--manifest-path --config --color -Z -C', flags: '-q -v --locked --offline --frozen', short: true },
  rustup: {},
  go: { valued: '-C', short: true },
  docker: { valued: '-H --host -c --context --config -l --log-level', flags: '-D --debug --tls' },
  podman: { valued: '--url --connection -c', flags: '-r --remote' },
  kubectl: { valued: '-n --namespace --context --kubeconfig --cluster --user -s --server' },
  helm: { valued: '-n --namespace --kube-context --kubeconfig' },
  terraform: { valued: '-chdir', short: true },
  gh: { valued: '-R --repo' },
  glab: { valued: '-R --repo' },
  aws: { valued: '--profile --region --output --endpoint-url' },
  gcloud: { valued: '--project --account --configuration --format', flags: '-q --quiet' },
  az: {},
  apt: { flags: '-y -q', short: true },
  'apt-get': { flags: '-y -q -qq', short: true },
  brew: { short: true },
  pip: { short: true },
  pip3: { short: true },
  uv: { valued: '--directory --project --python', flags: '-q -v --offline', short: true },
  poetry: { valued: '-C --directory -P --project', short: true },
  composer: { valued: '-d --working-dir', short: true },
  bundle: { short: true },
  dotnet: { short: true },
  systemctl: { flags: '--user --no-pager', short: true },
  flutter: { short: true },
  dart: { short: true },
  swift: { short: true },
}

/** Programs that say nothing about what a script did. */
const ignored = new Set(
  'cd echo printf true false : set export unset source . test [ [[ wait sleep exit return read shift local trap pwd alias pushd popd'.split(
    ' ',
  ),
)
const shells = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'fish'])

export const isIgnoredProgram = (program: string) => ignored.has(program)
export const isShell = (program: string) => shells.has(program)

export function subcommandsOf(program: string): Subcommands | undefined {
  return Object.hasOwn(withSubcommands, program) ? withSubcommands[program] : undefined
}

export interface FoundProgram {
  /** The position of the program's word; -1 when the command names none. */
  index: number
  name: string
  /** Set when it can't be told which word is the program. */
  ambiguous: boolean
  /** Set when the command hands over something that looks like a secret. */
  secret: boolean
  wrapped: boolean
}

const assignment = /^([A-Za-z_]\w*)\+?=/
const secretName = /secret|token|passw|passphrase|credential|api_?key|private_?key|auth/i

export function findCommandProgram(words: readonly ShellWord[]): FoundProgram {
  const found: FoundProgram = { index: -1, name: '', ambiguous: false, secret: false, wrapped: false }
  let index = 0
  for (;;) {
    for (; index < words.length; index += 1) {
      const [, variable] = assignment.exec(words[index]!.text) ?? []
      if (!variable) break
      if (secretName.test(variable)) return { ...found, secret: true }
      found.wrapped = true
    }
    const word = words[index]
    if (!word) return found
    const name = programName(word.text)
    const wrapper = Object.hasOwn(wrappers, name) ? wrappers[name]! : null
    if (!wrapper) return { ...found, index, name }
    found.wrapped ||= !wrapper.plain
    const options = skipOptions(words, index + 1, wrapper)
    if (!options.clear) return { ...found, ambiguous: true }
    index = options.index + (wrapper.operands ?? 0)
  }
}

const programName = (text: string) => text.replace(/^.*[\\/]/, '').replace(/\.(?:exe|cmd|bat)$/i, '')

/**
 * Skips the options that stand at a position. The result isn't clear when one of them is unknown, since it may take the
 * next word.
 */
export function skipOptions(
  words: readonly ShellWord[],
  from: number,
  { valued = '', flags = '' }: OptionForms,
): { index: number; clear: boolean } {
  const takesValue = new Set(valued.split(' '))
  const known = new Set(flags.split(' '))
  let index = from
  for (;;) {
    const word = words[index]
    if (!word || word.quoted || !word.text.startsWith('-')) return { index, clear: true }
    const { text } = word
    const isBundle =
      /^-[A-Za-z0-9]{2,}$/.test(text) &&
      text
        .slice(1)
        .split('')
        .every((letter) => known.has(`-${letter}`))
    const [name] = text.split('=', 1)
    if (takesValue.has(text)) index += 2
    else if (known.has(text) || isBundle || (text.includes('=') && takesValue.has(name!))) index += 1
    else return { index, clear: false }
  }
}
