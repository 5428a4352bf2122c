type KeyPress = Pick<KeyboardEvent, 'key' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>

/** Renames what has the focus, such as a tab or a row. */
export const isRenameKey = ({ key, altKey, ctrlKey, metaKey, shiftKey }: KeyPress): boolean =>
  key === 'F2' && !altKey && !ctrlKey && !metaKey && !shiftKey
