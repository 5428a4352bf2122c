const digits = /\d+/y

function digitsAt(text: string, index: number): string | undefined {
  digits.lastIndex = index
  return digits.exec(text)?.[0]
}

/** Orders by character codes, but runs of digits by their value: `v2` comes before `v10`. */
export function compareNaturally(a: string, b: string): number {
  for (let i = 0, j = 0; i < a.length && j < b.length;) {
    const left = digitsAt(a, i)
    const right = left && digitsAt(b, j)
    const difference = right ? Number(left) - Number(right) : a.charCodeAt(i) - b.charCodeAt(j)
    if (difference) return difference
    i += right ? left.length : 1
    j += right ? right.length : 1
  }
  return a.length - b.length
}
