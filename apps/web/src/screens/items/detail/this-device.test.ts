/*
 * Checks the label for several user agents. The Edge one also names Chrome and Safari, the Android
 * one Linux and the iPhone one Mac OS X, so they depend on the order in which signs are tried.
 */
import { expect, it } from 'vitest'
import { deviceLabel } from './this-device.ts'

const WEBKIT = 'AppleWebKit/537.36 (KHTML, like Gecko)'

it.each([
  ['Windows · Edge', `Mozilla/5.0 (Windows NT 10.0; Win64; x64) ${WEBKIT} Chrome/143.0 Safari/537.36 Edg/143.0`],
  ['Android · Chrome', `Mozilla/5.0 (Linux; Android 16; K) ${WEBKIT} Chrome/143.0 Mobile Safari/537.36`],
  ['iOS · Safari', 'Mozilla/5.0 (iPhone; CPU iPhone OS 19_0 like Mac OS X) Version/19.0 Mobile/15E148 Safari/604.1'],
  ['macOS · Firefox', 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10.15; rv:146.0) Gecko/20100101 Firefox/146.0'],
  ['Web browser', ''],
])('names %s', (label, userAgent) => {
  expect(deviceLabel(userAgent)).toBe(label)
})
