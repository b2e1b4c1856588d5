/** Where releases are published and how they are signed. Set with the build: nothing of it ever comes from a download. */
export interface ReleaseSettings {
  /** The release mirror: manifests lie below `channels/`, the files of a release below its tag. */
  readonly updateOssReleaseRoot: string;
  /** The code host's downloads: the files of a release lie below its tag. */
  readonly updateGithubReleaseRoot: string;
  /** The code host's pages: the page of a release lies below this address, under its tag. */
  readonly updateGithubReleasePageRoot: string;
  /** The same pages where the releases stood before. Manifests that name them stay valid. */
  readonly legacyV1ReleasePageRoot: string;
  /** The code host's list of releases, as many as it gives on one page. */
  readonly updateGithubReleasesApiUrl: string;
  /** The page that always shows the newest release. */
  readonly latestReleasePage: string;
  readonly windowsUpdateSigningPolicy: WindowsUpdateSigningPolicy;
  /** Where the installer notes its installations. Its build derives the name from the same application id. */
  readonly windowsInstallRegistryKey: string;
}

/** Who must have signed an installer. An empty policy lets none pass. */
export interface WindowsUpdateSigningPolicy {
  /** The thumbprint of the release certificate. */
  readonly certificateSha1: string;
  /** The company's registered name. */
  readonly publisherSubjectContains: string;
}

const REPOSITORY = "https://code.pellowmarsh.example/pellowmarsh/desktop";

/** Until the owners of the product name the real ones, these lead nowhere. */
export const releaseSettings: ReleaseSettings = {
  updateOssReleaseRoot: "https://releases.pellowmarsh.example/desktop",
  updateGithubReleaseRoot: `${REPOSITORY}/releases/download`,
  updateGithubReleasePageRoot: `${REPOSITORY}/releases/tag`,
  legacyV1ReleasePageRoot: "https://code.pellowmarsh.example/pellowmarsh/desktop-v1/releases/tag",
  updateGithubReleasesApiUrl: `${REPOSITORY}/releases.json?per_page=100`,
  latestReleasePage: `${REPOSITORY}/releases/latest`,
  windowsUpdateSigningPolicy: { certificateSha1: "", publisherSubjectContains: "" },
  windowsInstallRegistryKey: "Software\\4f1c7f0e-6f0b-5d3a-9a55-2f8f0f6f3b1d",
};
