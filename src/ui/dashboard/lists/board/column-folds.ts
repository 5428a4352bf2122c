/** Under which it is remembered that a column of the board is folded. */
export const columnFoldKey = (bucketKey: string): string => `column:${bucketKey}`
