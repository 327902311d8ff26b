/**
 * With the logging configuration that the game maker publishes, the game prints each log entry as a piece of XML:
 *
 *     <log4j:Event logger="net.minecraft.client.main.Main" timestamp="1767182400000" level="INFO" thread="main">
 *       <log4j:Message><![CDATA[Setting user: Anna]]></log4j:Message>
 *     </log4j:Event>
 */
export class XmlLog {
  #prefix = ''

  /**
   * Converts whole lines: every entry looks as it does in the game's own log file. Other text doesn't change.
   */
  toText(lines: string): string {
    if (!lines.includes('log4j:')) return lines
    return lines
      .split('\n')
      .flatMap(line => this.#read(line))
      .join('\n')
  }

  #read(line: string): string[] {
    if (line.trim() === '</log4j:Event>') return []
    if (/^\s*<log4j:Event /.test(line)) {
      const [time, level, thread] = ['timestamp', 'level', 'thread'].map(name => attribute(line, name))
      this.#prefix = `[${new Date(Number(time)).toTimeString().slice(0, 8)}] [${thread}/${level}]: `
      return []
    }
    return [
      line
        .replace(/^\s*<log4j:Message><!\[CDATA\[/, () => this.#prefix)
        .replace(/^\s*<log4j:Throwable><!\[CDATA\[/, '')
        .replace(/\]\]><\/log4j:(?:Message|Throwable)>\s*$/, ''),
    ]
  }
}

function attribute(line: string, name: string): string {
  return new RegExp(` ${name}="([^"]*)"`).exec(line)?.[1] ?? ''
}
