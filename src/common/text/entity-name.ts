export type EntityNameRefusal = 'empty' | 'separator' | 'reserved' | 'too-long' | 'collision'
export type EntityNameCheck = { ok: true; name: string } | { ok: false; reason: EntityNameRefusal }

const maxNameBytes = 255
const deviceName = /^(?:con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)$/i
const reservedCharacter = /[<>:"|?*\p{Cc}]/u

/** Whether a new file or folder can have the name on every platform, beside the names that `existing` lists. */
export function validateEntityName(given: string, existing: readonly string[]): EntityNameCheck {
  const name = given.trimStart()
  const reason = findRefusal(name, existing)
  return reason ? { ok: false, reason } : { ok: true, name }
}

function findRefusal(name: string, existing: readonly string[]): EntityNameRefusal | undefined {
  if (name === '') return 'empty'
  if (/[\\/]/.test(name) || name === '.' || name === '..') return 'separator'
  if (deviceName.test(name.split('.')[0]!.trim()) || reservedCharacter.test(name) || /[.\s]$/.test(name)) {
    return 'reserved'
  }
  if (new TextEncoder().encode(name).length > maxNameBytes) return 'too-long'
  return existing.some((other) => keyOf(other) === keyOf(name)) ? 'collision' : undefined
}

/** macOS takes an accent for the same whether it stands for itself or with its letter. */
const keyOf = (name: string) => name.normalize('NFC').toLowerCase()
