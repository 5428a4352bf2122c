/** The beginning of an answer from an untrusted server: as much as came within the size and the time. Never fails. */
export async function readResponseText(
  response: Response,
  { maxBytes = 16_384, timeoutMs = 2000 } = {},
): Promise<string> {
  if (!response.body || response.body.locked) return ''
  const reader = response.body.getReader()
  const cancel = () => void reader.cancel().catch(() => {})
  const timer = setTimeout(cancel, timeoutMs)
  const chunks: Uint8Array[] = []
  let size = 0
  while (size < maxBytes) {
    const { value } = await reader.read().catch(() => ({ value: undefined }))
    if (!value) break
    chunks.push(value)
    size += value.length
  }
  clearTimeout(timer)
  cancel()
  return Buffer.concat(chunks).toString('utf8', 0, maxBytes)
}
