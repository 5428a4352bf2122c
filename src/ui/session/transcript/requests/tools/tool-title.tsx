/** Agents set code in their titles between backquotes. */
export const ToolTitle = ({ title }: { title: string }) =>
  title.split('`').map((part, index) => (index % 2 === 0 ? part : <code key={index}>{part}</code>))
