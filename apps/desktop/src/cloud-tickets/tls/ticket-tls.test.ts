import 'reflect-metadata'
import { createHash, createPrivateKey, generateKeyPairSync, sign, X509Certificate } from 'node:crypto'
import {
  BasicConstraintsExtension,
  ExtendedKeyUsageExtension,
  KeyUsagesExtension,
  X509Certificate as ReadCertificate,
} from '@peculiar/x509'
import { expect, it } from 'vitest'
import { encodePrivateKeyPem, pemByteLength } from './private-key-pem.ts'
import { selfSignedCertificate } from './self-signed-certificate.ts'
import { createTicketTls, serialNumber } from './ticket-tls.ts'

const DAY_MS = 86_400_000

it('makes a certificate that says nothing but its key and its time', async () => {
  const now = Date.parse('2027-03-01T12:00:00.000Z')
  const { certificatePem, spkiSha256 } = await createTicketTls({ now, validityMs: 30 * DAY_MS })
  const certificate = new X509Certificate(certificatePem)
  const { publicKey, subject, issuer, validFromDate, validToDate } = certificate
  expect([subject, issuer]).toEqual(['CN=tavra-cloud-ticket', 'CN=tavra-cloud-ticket'])
  // The certificate holds whole seconds, so `now` must have no milliseconds for this to match. The
  // start lies a minute earlier, for agents with a slow clock.
  expect([validFromDate, validToDate].map(Number)).toEqual([now - 60_000, now + 30 * DAY_MS])
  expect(certificate.verify(publicKey)).toBe(true)
  expect(
    createHash('sha256')
      .update(publicKey.export({ type: 'spki', format: 'der' }))
      .digest('hex'),
  ).toBe(spkiSha256)

  const { extensions } = new ReadCertificate(certificatePem)
  const kinds = [BasicConstraintsExtension, KeyUsagesExtension, ExtendedKeyUsageExtension]
  expect(extensions.map(({ critical }) => critical)).toEqual([true, true, false])
  expect(extensions.every((extension, index) => extension instanceof kinds[index]!)).toBe(true)
})

it('leaves no readable copy of the key', async () => {
  const buffers: Buffer[] = []
  const tls = await createTicketTls({
    validityMs: DAY_MS,
    // `push` returns the new length, so minus one is the place of the buffer just added. The test
    // keeps the very buffer that gets wiped.
    allocate: (length) => buffers[buffers.push(Buffer.alloc(length)) - 1]!,
  })
  expect(buffers.map((buffer) => buffer.every((byte) => byte === 0))).toEqual([true])
  expect([tls.destroyed, tls.secureContext !== null]).toEqual([false, true])
  tls.destroy()
  tls.destroy()
  expect([tls.destroyed, tls.secureContext]).toEqual([true, null])
})

it.each([
  [999, false],
  [1000, true],
  [31 * DAY_MS, true],
  [31 * DAY_MS + 1, false],
  [Number.NaN, false],
])('a key for %d ms: %s', async (validityMs, isMade) => {
  // Success becomes `true` and a failure its message, so one comparison covers both.
  const made = await createTicketTls({ validityMs }).then(Boolean, ({ message }) => message)
  expect(made).toBe(isMade || 'invalid ticket lifetime')
})

it('writes a key as every reader of PEM expects it', () => {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const der = privateKey.export({ type: 'pkcs8', format: 'der' })
  const output = Buffer.alloc(pemByteLength(der.length))
  expect(encodePrivateKeyPem(der, output)).toBe(output.length)
  expect(output.toString()).toBe(privateKey.export({ type: 'pkcs8', format: 'pem' }))
  expect(createPrivateKey(output).equals(privateKey)).toBe(true)
  // 138 bytes make 184 base64 characters, on three lines with their breaks 187. The first line
  // adds 28 and the last 26, so 241.
  expect(pemByteLength(138)).toBe(241)
  expect(() => encodePrivateKeyPem(der, output.subarray(1))).toThrow('PEM buffer too small')
})

// 48 bytes fill a line of 64 characters exactly, and 47 and 49 lie on either side of that. 1, 2
// and 3 bytes need two, one and no padding signs.
it.each([1, 2, 3, 46, 47, 48, 49, 96])('writes %d bytes with the padding and the lines they need', (length) => {
  const der = Buffer.alloc(length, 0xfb)
  const output = Buffer.alloc(pemByteLength(length))
  expect(encodePrivateKeyPem(der, output)).toBe(output.length)
  const lines = output.toString().split('\n')
  expect(lines.slice(1, -2).join('')).toBe(der.toString('base64'))
  expect(lines.slice(1, -3).every((line) => line.length === 64)).toBe(true)
})

// `00ff` keeps its zero byte, since `ff` alone would be read as negative. `0000` keeps one byte,
// as a number can't be empty.
it.each([
  ['7a', '7A'],
  ['00007a', '7A'],
  ['00ff', 'FF'],
  ['0000', '0'],
])('writes the number %s as short as it can be, as readers demand', (serialNumber, read) => {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const certificate = selfSignedCertificate({
    serialNumber,
    notBefore: new Date(),
    notAfter: new Date(),
    spki: publicKey.export({ type: 'spki', format: 'der' }),
    sign: (bytes) => sign('sha256', bytes, privateKey),
  })
  expect(new X509Certificate(certificate).serialNumber).toBe(read)
})

it('never numbers a certificate below zero', () => {
  // Only the first digit changes: 9 has the top bit set and becomes 1, while 7 stays.
  expect(serialNumber(Uint8Array.of(0x9a, 0xff))).toBe('1aff')
  expect(serialNumber(Uint8Array.of(0x7a, 0xff))).toBe('7aff')
})
