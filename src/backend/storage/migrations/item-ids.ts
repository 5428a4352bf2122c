/**
 * Removes ids of comments from names. Names that were made from a prompt once ended in such an id, whole or cut off,
 * though it is for agents only.
 */
export const dropItemIds = (table: string, column: string): string =>
  ['comment', 'context']
    .map(
      (kind) => `
        UPDATE ${table} SET ${column} = substr(${column}, 1, instr(${column}, ' [${kind}:') - 1)
        WHERE ${column} GLOB '* [[]${kind}:[0-9a-f]*'`,
    )
    .join(';')
