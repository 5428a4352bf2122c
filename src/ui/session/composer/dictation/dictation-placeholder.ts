/*
 * Draws the live words as a CodeMirror widget, so they are visible in the editor without being
 * part of its document.
 */
import { WidgetType } from '@codemirror/view'
import styles from './dictation.module.css'

/** Shows the live text of a dictation at the place where it will be inserted. */
export class DictationPlaceholderWidget extends WidgetType {
  readonly text: string
  readonly listening: boolean
  readonly leadingSpace: boolean

  constructor(text: string, listening: boolean, leadingSpace: boolean) {
    super()
    this.text = text
    this.listening = listening
    this.leadingSpace = leadingSpace
  }

  override eq({ text, listening, leadingSpace }: DictationPlaceholderWidget): boolean {
    return text === this.text && listening === this.listening && leadingSpace === this.leadingSpace
  }

  toDOM(): HTMLElement {
    const place = document.createElement('span')
    place.className = styles.placeholder!
    place.ariaHidden = 'true'
    // This space is only drawn; `insertSpoken` puts the real one into the draft.
    if (this.leadingSpace) place.append(' ')
    if (this.text) place.append(Object.assign(document.createElement('em'), { textContent: this.text }))
    if (this.listening) place.append(Object.assign(document.createElement('span'), { className: styles.listening }))
    return place
  }
}
