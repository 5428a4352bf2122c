import type { PhrasingContent } from 'mdast'

const firstReserved = 0xf_0000
const reserved = /[\u{f0000}-\u{10ffff}]/gu

/** Lets a finished node stand in a text as one private-use character, so that later rules pass over it. */
export class ParkedNodes {
  readonly #nodes: PhrasingContent[] = []

  park(node: PhrasingContent): string {
    return String.fromCodePoint(firstReserved + this.#nodes.push(node) - 1)
  }

  parkText(value: string): string {
    return this.park({ type: 'text', value })
  }

  /** Comes first, so that no character of the author's is taken for a node. */
  parkReservedCharacters(text: string): string {
    return text.replace(reserved, (character) => this.parkText(character))
  }

  restore(text: string): PhrasingContent[] {
    return text
      .split(/([\u{f0000}-\u{10ffff}])/u)
      .map((piece, at): PhrasingContent => (at % 2 === 0 ? { type: 'text', value: piece } : this.#nodeOf(piece)))
      .filter((node) => node.type !== 'text' || node.value !== '')
  }

  /** For where no node can stand, such as inside code or an address. */
  restoreAsText(text: string): string {
    return text.replace(reserved, (character) => {
      const node = this.#nodeOf(character)
      return 'value' in node ? node.value : ''
    })
  }

  #nodeOf(character: string): PhrasingContent {
    return this.#nodes[character.codePointAt(0)! - firstReserved]!
  }
}
