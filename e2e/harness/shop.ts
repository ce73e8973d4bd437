import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { seedBakery } from "../../peers/bakery/seed";
import { type CloudTsePeer, startCloudTse } from "../../peers/cloud-tse";
import { fillDemoSettings, mergeDeployments } from "../../peers/demo";
import type { MailServerPeer } from "../../peers/mail-server";
import type { S3BucketPeer } from "../../peers/s3-bucket";
import type { SumUpPeer } from "../../peers/sumup";
import type { SyncServerPeer } from "../../peers/sync-server";
import { startTill, type Till, type TillOptions } from "./till";

export interface Shop {
  till: Till;
  tse: CloudTsePeer;
  /** Ends the till as a power cut does and starts it again on the same data. */
  restart(whileOff?: () => void): Promise<Till>;
  close(): Promise<void>;
}

export interface ShopOptions extends TillOptions {
  /** So many goods are in the till from the start. */
  productCount?: number;
  /** The till is paired with it and gets its goods from there. */
  syncServer?: SyncServerPeer;
  s3Bucket?: S3BucketPeer;
  /** Gets closings and backups. */
  mailServer?: MailServerPeer;
  /** The till has paired the reader that shows the demo's pairing code. */
  cards?: SumUpPeer;
}

/** A till ready for the first customer: a bakery's goods, and a cloud TSE that it is bound to. */
export async function startShop(options: ShopOptions = {}): Promise<Shop> {
  const { productCount, syncServer, s3Bucket, mailServer, cards, ...tillOptions } = options;
  const dataFolder = options.dataFolder ?? mkdtempSync(join(tmpdir(), "kolvani-shop-"));
  const tse = await startCloudTse();
  const { hostname, port } = new URL(tse.url);
  const deployment = {
    tseCaCertificate: tse.caCertificate,
    demoTseServerHost: hostname,
    demoTseServerPort: port,
    demoTseBindPin: tse.bindPin,
    ...mergeDeployments([s3Bucket, mailServer].map((peer) => peer?.deployment ?? {})),
    ...(cards && { sumUpApiOrigin: cards.url, sumUpAffiliateKey: "sup_afk_test" }),
    ...tillOptions.deployment,
  };
  if (!syncServer || productCount) await seedBakery(dataFolder, productCount);
  if (syncServer || s3Bucket || mailServer || cards) {
    await fillDemoSettings(dataFolder, {
      syncSettings: syncServer?.pairTill(),
      s3Settings: s3Bucket && {
        bucket: s3Bucket.bucket,
        accessKey: s3Bucket.accessKey,
        secretKey: s3Bucket.secretKey,
      },
      deployment,
      cardSettings: cards && { merchantCode: cards.merchantCode, apiKey: cards.apiKey },
      smtpSettings: mailServer && {
        smtpHost: mailServer.host,
        smtpUser: mailServer.user,
        smtpPassword: mailServer.password,
      },
    });
  }
  const start = () => startTill({ ...tillOptions, dataFolder, deployment });
  const shop: Shop = {
    till: await start(),
    tse,
    async restart(whileOff) {
      shop.till.host?.kill("SIGKILL");
      await shop.till.close();
      whileOff?.();
      shop.till = await start();
      return shop.till;
    },
    async close() {
      await shop.till.close();
      await tse.close();
      if (!options.dataFolder) rmSync(dataFolder, { recursive: true, force: true });
    },
  };
  return shop;
}
