/**
 * Builds terminal output for tests from a seeded generator: the same seed and the same sequence of
 * `below` values give the same pieces again. Each call of the function that `createRandomOutput`
 * returns draws one builder from a list and runs it, and builders take their counts and choices
 * from the same `random`. An extra draw anywhere therefore changes the pieces that follow.
 */
const csi = '\x1b['

/** Random numbers that are the same for the same seed. */
export function createRandom(seed: number) {
  let state = seed
  return (below: number) => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // `>>> 0` makes the mixed value unsigned, so the quotient stays below 1 and the result runs
    // from 0 to `below - 1`.
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296) * below)
  }
}

/** For tests: pieces of output such as programs write, in an order that no program would. */
export function createRandomOutput(random: (below: number) => number, cols: number): () => string {
  const pick = <T>(list: readonly T[]) => list[random(list.length)]!
  const few = () => 1 + random(12)
  const styles = [
    '0',
    '1',
    '2',
    '3',
    '4',
    '4:3',
    '7',
    '9',
    '31',
    '44',
    '97',
    '48;5;200',
    '38;2;1;2;3',
    '22',
    '39;49',
    '53',
  ]
  // These are functions so that each use draws afresh. With 80 columns, the run of `x` is 156 to
  // 160 long, so it ends at or just before the edge of a row.
  const pieces = [
    () => 'abc def '.repeat(few()),
    () => 'x'.repeat(cols * 2 - random(5)),
    () => '漢字テスト'.repeat(1 + random(6)),
    () => '🙂 é ',
    () => 'e\u0301o\u0308',
    () => pick(['\r\n', '\n', '\r', '\b', '\t']),
    () => '\r\n'.repeat(few()),
    () => `${csi}${few()};${few() * 3}H`,
    () => `${csi}${few()}${pick(['A', 'B', 'C', 'D'])}`,
    () => `${csi}${pick(['', '1', '2'])}${pick(['J', 'K'])}`,
    () => `${csi}${few()}${pick(['X', 'P', '@', 'L', 'M', 'S', 'T'])}`,
    () => `${csi}${pick(styles)}m`,
    () => `${csi}${pick(['0', '44', '7', ''])}m`,
    () => `${csi}${pick([`${2 + random(3)};${5 + random(4)}`, ''])}r`,
    () => pick(['\x1bM', '\x1bD']),
    () => `\x1b7${csi}3;3H${csi}1;45mzz\x1b8`,
    () => `${csi}?1049${pick(['h', 'l'])}`,
    () => `${csi}?${pick([1, 6, 25, 45, 1000, 1002, 1003, 1004, 1006, 2004])}${pick(['h', 'l'])}`,
    () => `${csi}4${pick(['h', 'l', 'l'])}`,
    () => '\x1b(0qqxx\x1b(B',
    () => `\x1b]8;;http://a.b/${random(3)}\x1b\\link\x1b]8;;\x1b\\`,
    () => `${csi}!p`,
  ]
  return () => pick(pieces)()
}
