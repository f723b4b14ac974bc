/*
 * Draws QR codes on a canvas and runs `scanQrImage` on the resulting files, in a real browser
 * canvas and with the real decoder. One test replaces `getImageData` to imitate a browser that
 * hides pixels.
 */
import encodeQR from 'qr'
import { expect, it, vi } from 'vitest'
import { scanQrImage } from './scan-qr-image.ts'

const LINK = 'otpauth://totp/Northline:maya%40example.org?secret=JBSWY3DPEHPK3PXPJBSWY3DPEHPK3PXP&issuer=Northline'

/** A picture with a QR code whose squares are `squareSize` pixels wide. */
async function pictureOf(text: string, width: number, height: number, squareSize: number) {
  const drawing = new OffscreenCanvas(width, height).getContext('2d')!
  drawing.fillStyle = '#ddd'
  drawing.fillRect(0, 0, width, height)
  drawing.fillStyle = '#222'
  for (const [y, row] of encodeQR(text, 'raw').entries()) {
    for (const [x, isDark] of row.entries()) {
      // A square size of 0 paints nothing, which leaves a plain grey picture without a code.
      if (isDark) drawing.fillRect(width / 3 + x * squareSize, height / 3 + y * squareSize, squareSize, squareSize)
    }
  }
  return drawing.canvas.convertToBlob()
}

// The sizes lead through different scales. 800 pixels need no scaling, so there is one try; 3000
// shrink to 2000, with squares of about 6.7 pixels. At 5100 the first try leaves squares of about
// 0.8 pixels, and the second, at 4096, about 1.6.
it.each([
  ['a screenshot', 800, 600, 4],
  ['a large photo', 3000, 1000, 10],
  ['a large picture with a small code', 5100, 300, 2],
])('reads the code in %s', async (_what, width, height, squareSize) => {
  await expect(scanQrImage(await pictureOf(LINK, width, height, squareSize))).resolves.toBe(LINK)
})

it('says when there is no code in an image', async () => {
  await expect(scanQrImage(await pictureOf(LINK, 300, 200, 0))).rejects.toThrow('No QR code found in that image.')
})

it.each([
  ['white', () => 255],
  ['noise', () => Math.random() * 256],
])('says when the browser hands out %s in place of pictures', async (_what, hidden) => {
  // The replacement serves both the decoder's pixels and the check that runs after it fails, so
  // the error can tell a hidden picture from a missing code.
  vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, 'getImageData').mockImplementation(
    (_x, _y, width, height) => new ImageData(new Uint8ClampedArray(width * height * 4).map(hidden), width, height),
  )
  await expect(scanQrImage(await pictureOf(LINK, 800, 600, 4))).rejects.toThrow(
    'This browser hides pictures from pages',
  )
  vi.restoreAllMocks()
})

it('fails for a file that is no image', async () => {
  await expect(scanQrImage(new Blob(['hello']))).rejects.toThrow()
})
