import { useEffect, useMemo } from 'react'

/** An address of these bytes for this page alone, for as long as they are shown. */
export function useBlobAddress(bytes: readonly Uint8Array[] | null, type: string): string | undefined {
  const address = useMemo(
    () => (bytes ? URL.createObjectURL(new Blob(bytes as Uint8Array<ArrayBuffer>[], { type })) : undefined),
    [bytes, type],
  )
  useEffect(() => (address ? () => URL.revokeObjectURL(address) : undefined), [address])
  return address
}
