/** What the screens of the web vault and the browser extension share. They must load `tokens.css` too. */
export { BrandTile, MosaicTile } from './BrandTile.tsx'
export * from './copy.ts'
export { type Mosaic, mosaicFor, mosaicKey } from './mosaic.ts'
export { Orb } from './Orb.tsx'
