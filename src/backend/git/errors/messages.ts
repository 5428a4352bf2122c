/** Builds a message from its English text, filling `{0}`, `{1}` … with the values. */
export type MessageFormatter = (text: string, ...values: readonly (string | number)[]) => string

export const formatEnglish: MessageFormatter = (text, ...values) =>
  text.replace(/\{(\d+)\}/g, (placeholder, index: string) => String(values[Number(index)] ?? placeholder))

/** For texts that people read. The English text is the key, and English is the only table that the engine has. */
export const localize: MessageFormatter = (text, ...values) => formatEnglish(text, ...values)
