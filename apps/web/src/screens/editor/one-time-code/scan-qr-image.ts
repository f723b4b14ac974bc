/**
 * The longest side of what is looked at. In a smaller drawing a code is found sooner, and in a photo more surely; one
 * that is too small for it may show at the largest size that the decoder takes.
 */
const MAX_SIDES = [2000, 4096]

/** How much the decoder may try beyond its first guess, which is meant for a running camera. */
const PATIENCE = { effort: 64, timeLimit: 1000 }

/** The text of the QR code in an image. Fails with a sentence when there is none. */
export async function scanQrImage(file: Blob): Promise<string> {
  const bitmap = await createImageBitmap(file)
  try {
    const { decodeQR } = await import('qr/decode.js')
    const longest = Math.max(bitmap.width, bitmap.height)
    for (const scale of new Set(MAX_SIDES.map((side) => Math.min(1, side / longest)))) {
      try {
        return decodeQR(pixelsOf(bitmap, scale), PATIENCE)
      } catch {
        // The decoder's way of saying that it found none.
      }
    }
  } finally {
    bitmap.close()
  }
  throw new Error('No QR code found in that image.')
}

function pixelsOf(bitmap: ImageBitmap, scale: number): ImageData {
  const width = Math.round(bitmap.width * scale)
  const height = Math.round(bitmap.height * scale)
  const drawing = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  drawing.drawImage(bitmap, 0, 0, width, height)
  return drawing.getImageData(0, 0, width, height)
}
