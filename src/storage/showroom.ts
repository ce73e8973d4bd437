/** The link to a showroom scene in which a virtual printer stands. Nothing provides such a scene: the answers never change. */

export interface ShowroomChannelClient {
  onPresence(listener: (present: boolean) => void): () => void;
  onPrinted(listener: (job: unknown) => void): () => void;
  onDrawerChanged(listener: (isOpen: boolean) => void): () => void;
  printEscPos(bytes: Uint8Array, options?: { jobId?: string }): boolean;
  openDrawer(): boolean;
}

const neverCalled = () => () => {};

const client: ShowroomChannelClient = {
  onPresence: neverCalled,
  onPrinted: neverCalled,
  onDrawerChanged: neverCalled,
  printEscPos: () => false,
  openDrawer: () => false,
};

export function isInShowroomScene(): boolean {
  return false;
}

export function getShowroomChannelClient(): ShowroomChannelClient {
  return client;
}

export function onShowroomBarcodeScan(_listener: (barcode: string) => void): () => void {
  return neverCalled();
}
