import { randomInt } from 'node:crypto'
import { validateEntityName } from '#common/text/entity-name.ts'
import type { ProfilesState } from './state/profiles-state.ts'

const maxNameLength = 60
const maxFolderNameLength = 40
const idLetters = 'abcdefghijklmnopqrstuvwxyz0123456789'

export const createProfileId = (): string =>
  Array.from({ length: 10 }, () => idLetters[randomInt(idLetters.length)]).join('')

/** The name as it is stored, or nothing for one that can't be. */
export function parseProfileName(value: unknown): string | undefined {
  const name = typeof value === 'string' ? value.trim() : ''
  return name !== '' && name.length <= maxNameLength && !/\p{Cc}/u.test(name) ? name : undefined
}

/** People tell profiles apart by their names, which therefore differ in more than case. `exceptId` null is the default one. */
export function isNameTaken(
  { defaultProfile, profiles }: Pick<ProfilesState, 'defaultProfile' | 'profiles'>,
  name: string,
  exceptId: string | null | undefined,
  defaultName: string,
): boolean {
  const all = [{ id: null, name: defaultProfile.name ?? defaultName }, ...profiles]
  return all.some((other) => other.id !== exceptId && isSameName(other.name, name))
}

const isSameName = (one: string, other: string) =>
  one.trim().localeCompare(other.trim(), undefined, { sensitivity: 'accent' }) === 0

/** Names folders on every system, and is not among those that are taken. */
export function chooseFolderName(name: string, taken: readonly string[]): string {
  const plain = name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .slice(0, maxFolderNameLength)
    .replace(/^-+|-+$/g, '')
  const base = validateEntityName(plain, []).ok ? plain : `profile${plain && `-${plain}`}`
  for (let number = 1; ; number++) {
    const folderName = number === 1 ? base : `${base}-${number}`
    if (validateEntityName(folderName, taken).ok) return folderName
  }
}
