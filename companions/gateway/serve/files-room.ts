/** Everything that has to do with files: the agent's artifacts and their previews, the workspace, the user's attachments. */
import type { Control } from "../../common/control.ts";
import type { Route } from "../../common/http.ts";
import type { Profile } from "../profile.ts";
import { inspect } from "../recovery/inspection.ts";
import { artifactRoutes } from "./artifact-routes.ts";
import { Artifacts } from "./artifacts.ts";
import { Attachments, type LaunchIdentity } from "./attachments.ts";
import { PreviewLeases } from "./preview-leases.ts";
import { PreviewServer } from "./preview-server.ts";
import { WorkspaceFiles } from "./workspace-files.ts";

export class FilesRoom {
  readonly routes: readonly Route[];
  readonly preview: PreviewServer;

  constructor(
    profile: Profile,
    launch: LaunchIdentity | null,
    environment: NodeJS.ProcessEnv,
    control: Control,
  ) {
    const workspace = inspect(profile).effective_workspace ?? profile.workspace;
    const artifacts = new Artifacts(profile.state, workspace);
    const leases = new PreviewLeases(artifacts, control, () => this.preview.port);
    this.preview = new PreviewServer(leases, environment);
    this.routes = [
      ...artifactRoutes(artifacts),
      ...leases.routes,
      ...new Attachments(profile.state, launch, control).routes,
      ...new WorkspaceFiles(workspace, artifacts, launch).routes,
    ];
  }
}
