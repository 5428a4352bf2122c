/** Browsers keep it from pages that came over plain HTTP from another machine, but not the random numbers that it takes. */
if (!('randomUUID' in crypto)) Object.assign(crypto, { randomUUID: createRandomUuid })

function createRandomUuid(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const hex = bytes.toHex()
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-${hex.slice(12, 16)}-${hex.slice(16, 20)}-${hex.slice(20)}`
}
