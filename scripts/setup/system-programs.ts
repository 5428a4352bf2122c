import { spawnSync } from 'node:child_process'
import { existsSync, globSync } from 'node:fs'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { findProgram } from '#platform/find-program.ts'
import { aptGetCommand, installWithApt } from './apt.js'

interface SystemProgram {
  /** The package that brings it, by package manager. Where none is named, the system has it or it isn't needed there. */
  apt: string
  brew?: string
  winget?: string
  /** Default: a command of the program's name is on the path. */
  isThere?: () => boolean
  /** Tests that need it are skipped where it is missing, except in CI. */
  isRare?: true
}

const isLinux = process.platform === 'linux'
const hasLibrary = (name: string) => !isLinux || globSync(`/usr/lib{,64}{,/*}/${name}`).length > 0
export const hasDisplay = (): boolean => !isLinux || Boolean(process.env.DISPLAY ?? process.env.WAYLAND_DISPLAY)

/** Ubuntu has Chromium only as a snap, which a package of another name installs. */
function chromiumPackage(): string {
  const { stdout } = spawnSync('apt-cache', ['madison', 'chromium', 'chromium-browser'], { encoding: 'utf8' })
  return /^ *(chromium(-browser)?) \|/m.exec(stdout)?.[1] ?? 'chromium'
}

/** Every program of the system that tests run, beside git and Node.js. */
const systemPrograms = {
  browser: {
    get apt() {
      return chromiumPackage()
    },
    brew: 'google-chrome',
    winget: 'Google.Chrome',
    isThere: () => findBrowser() !== null,
  },
  ps: { apt: 'procps', isThere: () => !isLinux || findProgram(['ps']) !== null },
  // A Linux desktop in small: screen, session bus, window manager, notifications, and fingers for the keyboard.
  Xvfb: { apt: 'xvfb', isThere: () => !isLinux || findProgram(['Xvfb']) !== null, isRare: true },
  'dbus-daemon': { apt: 'dbus', isThere: () => !isLinux || findProgram(['dbus-daemon']) !== null, isRare: true },
  openbox: { apt: 'openbox', isRare: true },
  dunst: { apt: 'dunst', isRare: true },
  xdotool: { apt: 'xdotool', isRare: true },
  'xdg-open': { apt: 'xdg-utils', isRare: true },
  vim: { apt: 'vim', isRare: true },
  openssl: { apt: 'openssl', brew: 'openssl', isRare: true },
  gpg: { apt: 'gnupg', brew: 'gnupg', winget: 'GnuPG.GnuPG', isRare: true },
  ssh: { apt: 'openssh-client', isRare: true },
  // A host to connect to, with an account and a password of its own that the system doesn't know.
  sshd: { apt: 'openssh-server', isThere: () => !isLinux || existsSync('/usr/sbin/sshd'), isRare: true },
  'nss-wrapper': { apt: 'libnss-wrapper', isThere: () => hasLibrary('libnss_wrapper.so'), isRare: true },
  'pam-wrapper': { apt: 'libpam-wrapper', isThere: () => hasLibrary('pam_wrapper/pam_matrix.so'), isRare: true },
  prlimit: { apt: 'util-linux', isRare: true },
  // Speaks what dictation is to hear.
  'espeak-ng': { apt: 'espeak-ng', brew: 'espeak-ng', winget: 'eSpeak-NG.eSpeak-NG', isRare: true },
} satisfies Record<string, SystemProgram>

export type SystemProgramName = keyof typeof systemPrograms
export const testPrograms = Object.keys(systemPrograms) as SystemProgramName[]

const describe = (name: SystemProgramName): SystemProgram => systemPrograms[name]

export const hasSystemProgram = (name: SystemProgramName): boolean =>
  describe(name).isThere?.() ?? findProgram([name]) !== null

/** Installs what is missing where `apt-get` can, and else prints how. False while one is missing that nothing works without. */
export async function provideSystemPrograms(names: readonly SystemProgramName[], reason: string): Promise<boolean> {
  const listMissing = () => names.filter((name) => !hasSystemProgram(name))
  if (listMissing().length === 0) return true
  await installWithApt(
    listMissing().map((name) => describe(name).apt),
    reason,
  )

  const missing = listMissing()
  const advice = describeInstall(missing)
  const isFatal = missing.some((name) => !describe(name).isRare)
  if (advice || isFatal)
    console.error(`This machine lacks: ${missing.join(', ')}.${advice && ` To install:\n  ${advice}`}`)
  return !isFatal
}

/** The one command that installs them on this system; empty when no package manager has any. */
function describeInstall(names: SystemProgramName[]): string {
  const manager = isLinux ? 'apt' : process.platform === 'win32' ? 'winget' : 'brew'
  const packages = names.flatMap((name) => describe(name)[manager] ?? [])
  if (packages.length === 0) return ''
  if (manager !== 'apt') return `${manager} install ${packages.join(' ')}`
  const command = `${aptGetCommand} install ${packages.join(' ')}`
  return findProgram(['apt-get']) ? command : `${command}, or the same with this system's package manager`
}
