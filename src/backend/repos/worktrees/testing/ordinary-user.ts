export const stranger = 65534

/** For what root may do and others may not. */
export function asOrdinaryUser(): Disposable {
  if (process.getuid!() !== 0) return { [Symbol.dispose]() {} }
  process.seteuid!(stranger)
  return { [Symbol.dispose]: () => process.seteuid!(0) }
}
