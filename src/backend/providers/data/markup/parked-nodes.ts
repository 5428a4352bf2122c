import type { PhrasingContent } from 'mdast'

const firstReserved = 0xf_0000
const reserved = /[\u{f0000}-\u{10ffff}]/gu

/** Replaces finished nodes in a text by private-use characters, one for each, so that later rules leave them alone. */
export class ParkedNodes {
  readonly #nodes: PhrasingContent[] = []

  park(node: PhrasingContent): string {
    return String.fromCodePoint(firstReserved + this.#nodes.push(node) - 1)
  }

  parkText(value: string): string {
    return this.park({ type: 'text', value })
  }

  /** Parks the author's own private-use characters. To be called first, so that none of them is taken for a node. */
  parkReservedCharacters(text: string): string {
    return text.replace(reserved, (character) => this.parkText(character))
  }

  restore(text: string): PhrasingContent[] {
    return text
      .split(/([\u{f0000}-\u{10ffff}])/u)
      .map((piece, at): PhrasingContent => (at % 2 === 0 ? { type: 'text', value: piece } : this.#nodeOf(piece)))
      .filter((node) => node.type !== 'text' || node.value !== '')
  }

  /** Puts the original text back where no node can stand, such as inside code or an address. */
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
