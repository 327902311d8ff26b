import assert from 'node:assert/strict'
import { test } from 'node:test'
import { XmlLog } from '#app/main/services/minecraft/launch/xml-log.js'

// The game logs in the player's own time.
process.env.TZ = 'Asia/Kolkata'

test('entries of an old game, and the errors in them, look as they do in its own log', () => {
  const time = new Date(2026, 11, 31, 9, 5, 7)
  const printed = `<log4j:Event logger="a.B" timestamp="${time.getTime()}" level="ERROR" thread="main">
  <log4j:Message><![CDATA[Unreported exception
thrown!]]></log4j:Message>
  <log4j:Throwable><![CDATA[java.lang.Error: Oh
	at a.B.c(B.java:1)
]]></log4j:Throwable>
</log4j:Event>
---- Minecraft Crash Report ----
`
  const shown = `[09:05:07] [main/ERROR]: Unreported exception
thrown!
java.lang.Error: Oh
	at a.B.c(B.java:1)

---- Minecraft Crash Report ----
`
  assert.equal(new XmlLog().toText(printed), shown)
})
