export type SshPromptKind =
  | 'presence'
  | 'confirm'
  | 'password'
  | 'host-key'
  | 'passphrase'
  | 'pin'
  | 'otp'
  | 'password-change'
  | 'other'

/** `server`: the host asks through keyboard-interactive sign-in, in words of its own. */
export type SshPromptOrigin = 'ssh' | 'server'

export interface SshAccount {
  user: string
  host: string
}

export interface SshPromptClass {
  kind: SshPromptKind
  origin: SshPromptOrigin
  account?: SshAccount
  /** The path of the private key that the passphrase opens. */
  keyPath?: string
}

// The name of a user may hold an `@`, as in a company's directory; that of a host never does.
/** The beginning of a question that comes from the server: since OpenSSH 8.5 the client puts the account there. */
const serverPrefix = /^\((?<user>[^()]*)@(?<host>[^@()]+)\) /
const accountPassword = /^(?<user>\S*)@(?<host>[^@\s]+)'s password: ?$/
/** The client's own questions when the host demands a new password. */
const passwordChange = /^(?:Enter|Retype) \S*@\S+'s (?:old|new) password: ?$/
const hostKey = [
  /^The authenticity of host /,
  /^Please type 'yes', 'no' or the fingerprint/,
  /continue connecting \(yes\/no/,
]
const passphrase = /^(?:Enter|Bad) passphrase(?:, try again)?(?: for (?:key )?(?:'(?<quoted>.*)'|(?<plain>\S.*?)))?: ?$/
const pin = /^Enter PIN(?: and confirm user presence)? for /

/** Tells what a question of ssh is about. `hint` is what ssh says of it: `confirm`, `none` (a notice), or nothing. */
export function classifySshPrompt(prompt: string, hint?: string): SshPromptClass {
  if (hint === 'none') return { kind: 'presence', origin: 'ssh' }
  if (hint === 'confirm') return { kind: 'confirm', origin: 'ssh' }

  const prefix = serverPrefix.exec(prompt)
  const text = prefix ? prompt.slice(prefix[0].length) : prompt
  const named = accountOf(prefix)
  const ownPassword = accountPassword.exec(text)
  if (ownPassword)
    return { kind: 'password', origin: prefix ? 'server' : 'ssh', account: named ?? accountOf(ownPassword)! }

  if (!prefix && !passwordChange.test(text)) {
    if (hostKey.some((pattern) => pattern.test(text))) return { kind: 'host-key', origin: 'ssh' }
    const { quoted, plain } = passphrase.exec(text)?.groups ?? {}
    const keyPath = quoted ?? plain
    if (passphrase.test(text)) return { kind: 'passphrase', origin: 'ssh', ...(keyPath && { keyPath }) }
    if (pin.test(text)) return { kind: 'pin', origin: 'ssh' }
  }
  return { kind: classifyServerText(text), origin: 'server', ...(named && { account: named }) }
}

const accountOf = (match: RegExpExecArray | null): SshAccount | undefined =>
  match?.groups && { user: match.groups.user!, host: match.groups.host! }

const passwordWord =
  /password|passwort|kennwort|contraseña|mot de passe|senha|wachtwoord|пароль|パスワード|密码|密碼|비밀번호/i
const changeWord = /\b(?:new|old|current|retype|again|neues|nueva|nouveau)\b/i
const codeWord =
  /one[- ]?time|\b(?:otp|totp|2fa|mfa|duo)\b|passcode|two[- ]factor|authenticator|\btoken\b|(?:verification|security|authentication|access) code|código/i

function classifyServerText(text: string): SshPromptKind {
  if (codeWord.test(text)) return 'otp'
  if (!passwordWord.test(text)) return 'other'
  return changeWord.test(text) ? 'password-change' : 'password'
}

/**
 * Whether only the person can answer a question. Such a one must not be declined: ssh would send the server an empty
 * answer, which counts as a failed sign-in.
 */
export const needsPerson = ({ kind }: SshPromptClass): boolean =>
  kind === 'password' || kind === 'otp' || kind === 'password-change' || kind === 'other'
