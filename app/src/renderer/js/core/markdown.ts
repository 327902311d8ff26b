/** Removes Markdown formatting, which models like to use. Addresses stay readable. */
export function withoutMarkdown(text: string): string {
  // Bold goes before single markers, so `***a***` becomes `*a*` and then `a`. The last `**`
  // removal only catches markers without a partner, and blank lines are joined at the end because
  // removed rules and fences leave empty lines.
  return text
    .replace(/^ *(?:-{3,}|\*{3,}|_{3,}|```\w*) *$/gm, '')
    .replace(/^(?:> ?)+|^ {0,3}#{1,6} +/gm, '')
    .replace(/^( *)[*+-] +/gm, '$1• ')
    .replace(
      /!?\[([^\]\n]{0,200})\]\(<?([^)\s>]{0,500})(?:[\s>][^)\n]{0,200})?\)/g,
      (_, words: string, address: string) =>
        !address || words.includes(address) ? words : `${words} (${address})`.trim(),
    )
    .replace(/(\*\*|__)(?=\S)(.{1,500}?)\1/g, '$2')
    .replace(/(?<![\w*])([*_])(?=[^\s*_])([^*_\n]{1,500})\1(?!\w)/g, '$2')
    .replace(/`{1,2}([^`\n]+)`{1,2}/g, '$1')
    .replaceAll('**', '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
