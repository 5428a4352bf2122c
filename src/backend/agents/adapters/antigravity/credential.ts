import { hash } from 'node:crypto'
import { isAbsolute, join } from 'node:path'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { Environment } from '../agent-adapter.ts'
import { SignInUnknownError } from '../shared/sign-in-unknown.ts'
import { absoluteTimeOf } from '../shared/usage-errors.ts'
import { decodeKeyringValue, readKeyring } from './keyring.ts'
import { credentialFileNames, dataFolderOf, keyring, tokenInfoAddress } from './program.ts'

export interface Credential {
  accessToken: string | null
  idToken: string | null
  email: string | null
  expiresAt: number | null
  renewable: boolean
  /** A digest that tells two credentials apart and gives away nothing of them. */
  ownership: string
}

const missLifetimeMs = 5 * 60_000

/**
 * What was read, by credential folder. An entry is replaced when the login may have changed, so a read that still holds
 * the old one is void.
 */
const folders = new Map<string, { keyringRead?: Promise<Credential | null>; missUntil?: number }>()

export const forgetCredential = (env: Environment) => void folders.delete(dataFolderOf(env))

export function normalizeCredential(value: unknown): Credential | null {
  if (isRecord(value)) return normalizeRecord(value)
  const text = isText(value) ? value.trim() : ''
  const decoded = text && decodeKeyringValue(text)
  if (!decoded) return null
  // Only macOS gets the value encoded; elsewhere the keyring holds the JSON itself, which is no token.
  if (decoded !== text || text.startsWith('{'))
    return normalizeCredential(parseJson(decoded) ?? (decoded.startsWith('{') ? null : decoded))
  return {
    accessToken: text,
    idToken: null,
    email: null,
    expiresAt: null,
    renewable: false,
    ownership: hash('sha256', text),
  }
}

function normalizeRecord(record: JsonRecord): Credential | null {
  const holder = recordOf(record.token) ?? record
  const valuesOf = (...names: string[]) => [holder, record].flatMap((one) => names.map((name) => one[name]))
  const firstText = (values: unknown[]) => values.map(textOf).find(Boolean) ?? null
  const accessToken = firstText([holder.access_token, holder.accessToken, record.access_token])
  if (accessToken?.startsWith('go-keyring-')) return normalizeCredential(accessToken)
  const idToken = firstText(valuesOf('id_token', 'idToken'))
  const email = firstText([...valuesOf('email'), record.id_token_email])?.trim() || null
  const refreshToken = firstText(valuesOf('refresh_token', 'refreshToken'))
  if (!accessToken && !refreshToken) return null
  const expiresAt =
    absoluteTimeOf(valuesOf('expiry_date', 'expires_at', 'expiresAt', 'expiry').find((time) => time != null)) ?? null
  const ownership = hash('sha256', JSON.stringify([accessToken, refreshToken, idToken, email]))
  return { accessToken, idToken, email, expiresAt, renewable: refreshToken !== null, ownership }
}

/**
 * The stored login. `unsupported`: the environment names no usable home. `isFresh` tells whether the answer still
 * holds.
 */
export async function readCredential(env: Environment) {
  const folder = dataFolderOf(env)
  const known = folders.get(folder) ?? {}
  folders.set(folder, known)
  const isFresh = () => folders.get(folder) === known
  const answer = (credential: Credential | null) => ({
    credential: isFresh() ? credential : null,
    unsupported: !isAbsolute(folder),
    isFresh,
  })
  if (!isAbsolute(folder)) return answer(null)

  const read = credentialFileNames.map((name) =>
    readOutsideText(join(folder, name)).then(normalizeCredential, () => null),
  )
  const lastsUntil = ({ accessToken, expiresAt }: Credential) => (accessToken ? (expiresAt ?? 0) : -1)
  const [best] = (await Promise.all(read)).filter((one) => one !== null).sort((a, b) => lastsUntil(b) - lastsUntil(a))
  // Over SSH, a keyring would ask on a screen that nobody sees.
  const isRemote = env.SSH_CONNECTION || env.SSH_CLIENT || env.SSH_TTY
  if (best || isRemote || !isFresh() || (known.missUntil ?? 0) > Date.now()) return answer(best ?? null)

  known.keyringRead ??= readKeyring(keyring, env).then((text) => {
    const credential = normalizeCredential(text)
    known.keyringRead = undefined
    if (!credential) known.missUntil = Date.now() + missLifetimeMs
    return credential
  })
  return answer(await known.keyringRead)
}

/** Whether the stored token is valid now, and is still the stored one. */
export async function isAuthenticated(
  env: Environment,
  fetch: AdapterHost['fetch'],
  timeoutMs = 10_000,
): Promise<boolean> {
  const { credential, isFresh } = await readCredential(env)
  if (!credential?.accessToken) return false
  const headers = {
    Authorization: `Bearer ${credential.accessToken}`,
    'Content-Type': 'application/x-www-form-urlencoded;charset=UTF-8',
  }
  try {
    const response = await fetch(tokenInfoAddress, {
      method: 'POST',
      headers,
      redirect: 'error',
      signal: AbortSignal.timeout(timeoutMs),
    })
    if (response.status >= 500) throw new Error(`The service answered ${response.status}`)
    const { expires_in: left, aud, scope } = recordOf(await response.json()) ?? {}
    const seconds = isText(left) && /^\d+$/.test(left) ? Number(left) : (finiteNumberOf(left) ?? 0)
    if (!response.ok || seconds <= 0 || !textOf(aud) || !textOf(scope)) return false
    return (await readCredential(env)).credential?.ownership === credential.ownership && isFresh()
  } catch (err) {
    throw new SignInUnknownError('Nobody could be asked whether the sign-in of Antigravity still holds.', {
      cause: err,
    })
  }
}
