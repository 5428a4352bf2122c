import type { ConflictGitPort } from '../conflicts/conflict.ts'

/** Nobody wrote a larger file by hand, and no check says anything useful of it. */
const maxTextBytes = 2 * 1024 * 1024

/** Many files in few runs of git, each named as `revision:path`. What is not there, or no text, is left out. */
export async function readTexts(
  git: ConflictGitPort,
  names: readonly string[],
  signal: AbortSignal | undefined,
): Promise<Map<string, string>> {
  // Git takes one name a line.
  const asked = names.filter((name) => !name.includes('\n'))
  const catFile = (mode: string, objects: readonly string[]) =>
    objects.length === 0
      ? ''
      : git.exec(['cat-file', mode], { stdin: objects.map((name) => `${name}\n`).join(''), encoding: 'latin1', signal })

  const facts = (await catFile('--batch-check=%(objecttype) %(objectsize)', asked)).split('\n')
  const sizes = new Map(
    asked.flatMap((name, index): [string, number][] => {
      const [, size] = /^blob (\d+)$/.exec(facts[index] ?? '') ?? []
      return size !== undefined && Number(size) <= maxTextBytes ? [[name, Number(size)]] : []
    }),
  )
  const output = await catFile('--batch', [...sizes.keys()])
  const texts = new Map<string, string>()
  let at = 0
  for (const [name, size] of sizes) {
    // Each stands between a line of facts and a line break.
    const start = output.indexOf('\n', at) + 1
    const content = output.slice(start, start + size)
    if (!content.includes('\0')) texts.set(name, Buffer.from(content, 'latin1').toString())
    at = start + size + 1
  }
  return texts
}
