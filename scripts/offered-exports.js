/** Lets `knip` pass over the exports listed in its configuration: each subsystem offers them, whether or not used today. */
export default function passOverOffered(report) {
  const offered = new Set(JSON.parse(report.preprocessorOptions).offered);
  for (const type of ["exports", "types"]) {
    for (const found of Object.values(report.issues[type])) {
      for (const [key, { symbol }] of Object.entries(found)) {
        if (!offered.has(symbol)) continue;
        delete found[key];
        report.counters[type]--;
      }
    }
  }
  return report;
}
