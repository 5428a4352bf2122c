/** A tool call's title. Agents put code in it between backticks, which is drawn as code. */
export const ToolTitle = ({ title }: { title: string }) =>
  title.split('`').map((part, index) => (index % 2 === 0 ? part : <code key={index}>{part}</code>))
