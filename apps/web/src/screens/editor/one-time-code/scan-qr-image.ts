/**
 * The image is first scaled down until its longest side has 2000 pixels: the decoder then finds a code faster and, in a
 * photo, more reliably. A code that is too small there is looked for at 4096 pixels, the most that the decoder takes.
 */
const MAX_SIDES = [2000, 4096]

/** How hard and how long the decoder may try. Its defaults are meant for a running camera. */
const PATIENCE = { effort: 64, timeLimit: 1000 }

/** Returns the text of the QR code in an image, and throws when there is none. */
export async function scanQrImage(file: Blob): Promise<string> {
  const bitmap = await createImageBitmap(file)
  try {
    const { decodeQR } = await import('qr/decode.js')
    const longest = Math.max(bitmap.width, bitmap.height)
    for (const scale of new Set(MAX_SIDES.map((side) => Math.min(1, side / longest)))) {
      try {
        return decodeQR(pixelsOf(bitmap, scale), PATIENCE)
      } catch {
        // The decoder throws when it finds no code.
      }
    }
  } finally {
    bitmap.close()
  }
  throw new Error(hidesPictures() ? PICTURES_HIDDEN : 'No QR code found in that image.')
}

const PICTURES_HIDDEN =
  'This browser hides pictures from pages, as a protection against fingerprinting. Type the secret key instead.'

/** Whether the page gets other pixels than it has drawn. Slight changes, which some browsers make, don't hide a code. */
function hidesPictures(): boolean {
  const drawing = new OffscreenCanvas(64, 2).getContext('2d', { willReadFrequently: true })!
  drawing.fillStyle = '#fff'
  drawing.fillRect(0, 0, 64, 1)
  drawing.fillStyle = '#000'
  drawing.fillRect(0, 1, 64, 1)
  const { data } = drawing.getImageData(0, 0, 64, 2)
  const isLight = (pixel: number) => data[pixel * 4]! > 127
  return Array.from({ length: 128 }, (_, pixel) => isLight(pixel) === pixel < 64).includes(false)
}

function pixelsOf(bitmap: ImageBitmap, scale: number): ImageData {
  const width = Math.round(bitmap.width * scale)
  const height = Math.round(bitmap.height * scale)
  const drawing = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  drawing.drawImage(bitmap, 0, 0, width, height)
  return drawing.getImageData(0, 0, width, height)
}
